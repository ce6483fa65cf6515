import { createHmac } from 'node:crypto';

/** Sent by the app to make the daemon free the port. */
export interface StepAsideRequest {
  nonce: string;
  proof: string;
}

/** Proves that the sender knows the office's token, without sending the token. */
export function proveToken(token: string, side: 'app' | 'daemon', nonce: string): string {
  return createHmac('sha256', token).update(`${side} ${nonce}`).digest('hex');
}
