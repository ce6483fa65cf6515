/** A request that the browser pauses until the shell has decided about it. */
export interface PausedRequest {
  requestId: string;
  frameId: string;
  /** Such as "Document" or "Image". */
  resourceType: string;
  request: { url: string; method: string; headers: Record<string, string> };
  /** Undefined until the server has answered. */
  responseStatusCode?: number;
  responseHeaders?: WebHeader[];
  /** Set if the server could not be reached, such as "ConnectionRefused". */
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
