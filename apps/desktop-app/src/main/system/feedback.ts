import { isRecord } from '@zolt/agent-protocol/records';
import type { FeedbackResult } from '@zolt/agent-runtime/protocol/app';
import { callService, READ_TIMEOUT_MS, type ServiceAccess } from '@zolt/agent-runtime/service-client';

export interface Feedback {
  message: string;
  appVersion: string;
}

/** Sends the student's feedback to the cloud service. Returns failures instead of throwing them. */
export async function submitFeedback(cloud: ServiceAccess, feedback: Feedback): Promise<FeedbackResult> {
  let response: Response;
  try {
    response = await callService(cloud, '/v2/feedback', {
      method: 'POST',
      body: feedback,
      silenceMs: READ_TIMEOUT_MS,
    });
  } catch {
    return feedbackRefused('network');
  }
  if (!response.ok) return feedbackRefused(`http_${response.status}`);
  const body: unknown = await response.json().catch(() => undefined); // an empty response is fine
  const { ok = true, stored = false, notified = false } = isRecord(body) ? body : {};
  return { ok: ok === true, stored: stored === true, notified: notified === true };
}

export function feedbackRefused(error: string): FeedbackResult {
  return { ok: false, stored: false, notified: false, error };
}
