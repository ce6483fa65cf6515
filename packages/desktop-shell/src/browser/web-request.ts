/** A request of a page that the browser holds back until the shell has decided about it. */
export interface PausedRequest {
  requestId: string;
  frameId: string;
  /** What the answer is for, such as "Document" or "Image". */
  resourceType: string;
  request: { url: string; method: string; headers: Record<string, string> };
  /** Only once the server has answered. */
  responseStatusCode?: number;
  responseHeaders?: WebHeader[];
  /** Only once it could not be reached, such as "ConnectionRefused". */
  responseErrorReason?: string;
}

export interface WebHeader {
  name: string;
  value: string;
}

export interface WebResponse {
  responseCode: number;
  responseHeaders: WebHeader[];
  /** In Base64. */
  body?: string;
}
