import type { SyncCore } from '../sync/core';
import type { ImageGenerator } from '../tools/platform/platform-bridge';
import { askPlatform, captureSession, textOr } from './ask-platform';

const NOT_SIGNED_IN =
  'ZOLT에 로그인되어 있지 않아 이미지를 생성할 수 없어요. 사용자에게 앱에서 로그인해 달라고 안내하세요.';

/** Generates images for the agent on the platform. */
export function createImageGenerator(core: SyncCore): ImageGenerator {
  return {
    async generateImage({ prompt, aspect, quality }) {
      const session = captureSession(core, NOT_SIGNED_IN);
      const answer = await core.enqueueCriticalMutation('pictures', () =>
        askPlatform(core, session, {
          path: '/api/zolt-agent/image',
          body: { prompt, aspect, quality },
          server: '이미지',
          action: '이미지 생성',
        }),
      );
      const b64 = textOr(answer.b64, undefined);
      if (b64 === undefined) throw new Error('이미지 서버가 빈 응답을 반환했어요.');
      return {
        b64,
        model: textOr(answer.model, ''),
        size: textOr(answer.size, ''),
        aspect: textOr(answer.aspect, aspect ?? 'square'),
        quality: textOr(answer.quality, quality ?? 'medium'),
      };
    },
  };
}
