import { createHmac } from 'node:crypto';

/** What the app sends when it asks the daemon to leave. */
export interface StepAsideRequest {
  nonce: string;
  proof: string;
}

/** Shows the other side that one knows the office's token without telling it. */
export function proveToken(token: string, side: 'app' | 'daemon', nonce: string): string {
  return createHmac('sha256', token).update(`${side} ${nonce}`).digest('hex');
}
