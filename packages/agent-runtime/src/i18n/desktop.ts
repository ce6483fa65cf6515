import type { CatalogueEntry } from '../i18n-catalog';

// biome-ignore format: one line per entry keeps the two languages side by side
export const desktopTexts = {
  'menu.newConversation': { ko: '새 대화', en: 'New Conversation' },
  'menu.openZoltSite': { ko: 'Zolt 사이트 열기', en: 'Open Zolt Site' },
  'menu.openFolder': { ko: '폴더 열기…', en: 'Open Folder…' },
  'menu.sendFeedback': { ko: '피드백 보내기', en: 'Send Feedback' },

  'dialog.cancel': { ko: '취소', en: 'Cancel' },
  'dialog.deleteConversation.confirm': { ko: '삭제', en: 'Delete' },
  'dialog.deleteConversation.message': { ko: '이 대화를 삭제할까요?', en: 'Delete this conversation?' },
  'dialog.deleteConversation.detail': { ko: '대화 내용이 이 컴퓨터와 서버에서 모두 지워집니다. 되돌릴 수 없습니다.', en: "The conversation is removed from this computer and the server. This can't be undone." },
  'dialog.importFolder.buttonLabel': { ko: '선택', en: 'Select' },
  'dialog.importFolder.title': { ko: 'Zolt에서 열 폴더 선택', en: 'Select a folder to open in Zolt' },
  'dialog.moveFolder.confirm': { ko: '이동하고 열기', en: 'Move and open' },
  'dialog.moveFolder.detail': { ko: '원래 위치에서는 이 폴더가 사라집니다. 계속할까요?', en: 'The folder will no longer be in its original location. Continue?' },
  'dialog.moveFolder.message': { ko: '이 폴더를 Zolt 작업 폴더로 이동합니다.', en: 'This folder will be moved into the Zolt workspace.' },
  'dialog.officePair.allow': { ko: '허용', en: 'Allow' },
  'dialog.officePair.autoStart': { ko: '컴퓨터를 켤 때 Zolt 자동 실행 (사무실이 항상 바로 연결됩니다)', en: 'Start Zolt when this computer starts (so the office is always ready)' },
  'dialog.officePair.deny': { ko: '거부', en: 'Deny' },
  'dialog.officePair.detail': { ko: '허용하면 그 웹페이지의 채팅창에서 이 컴퓨터의 파일을 읽고 명령을 실행할 수 있게 됩니다. 본인이 연 화면이 맞는지 확인하세요.', en: 'If you allow this, the chat on that page can read files and run commands on this computer. Make sure you opened it yourself.' },
  'dialog.officePair.message': { ko: '{origin} 에서 이 컴퓨터의 Zolt 에이전트에 연결하려고 합니다.', en: '{origin} wants to connect to the Zolt agent on this computer.' },
  'dialog.officePair.title': { ko: '웹에서 연결 요청', en: 'Connection request from the web' },
  'dialog.skillFolderPicker.title': { ko: '스킬 폴더 선택 (SKILL.md 포함)', en: 'Select skill folder (must contain SKILL.md)' },

  'conflict.detailBoth': { ko: '로컬과 클라우드 양쪽에서 모두 변경됐습니다. 어느 쪽을 살릴까요?', en: 'This file changed both locally and in the cloud. Which one should we keep?' },
  'conflict.detailLocalDeleted': { ko: '로컬에서는 삭제됐지만 클라우드에는 남아 있습니다. 어느 쪽을 살릴까요?', en: 'It was deleted locally but still exists in the cloud. Which one should we keep?' },
  'conflict.detailRemoteDeleted': { ko: '클라우드에서는 삭제됐지만 로컬에는 남아 있습니다. 어느 쪽을 살릴까요?', en: 'It was deleted in the cloud but still exists locally. Which one should we keep?' },
  'conflict.keepLocal': { ko: '로컬 살리기', en: 'Keep local' },
  'conflict.keepRemote': { ko: '클라우드 살리기', en: 'Keep cloud' },
  'conflict.message': { ko: '파일 {relPath} 변경이 충돌했습니다.', en: 'Changes to {relPath} conflict.' },
  'conflict.title': { ko: 'Zolt 동기화 충돌', en: 'Zolt sync conflict' },

  'authPage.missingToken.message': { ko: '토큰이 콜백에 포함되지 않았습니다.', en: 'No token was included in the callback.' },
  'authPage.signInComplete.message': { ko: 'Zolt 앱으로 돌아가 주세요. 이 탭은 닫으셔도 됩니다.', en: 'Please return to the Zolt app. You can close this tab.' },
  'authPage.signInComplete.title': { ko: '로그인 완료', en: 'Signed in' },
  'authPage.signInFailed.title': { ko: '로그인 실패', en: 'Sign-in failed' },
  'authPage.stateMismatch.message': { ko: '요청 상태 값이 일치하지 않습니다. 앱에서 다시 로그인을 시도해 주세요.', en: "The request state value doesn't match. Please try signing in again from the app." },
} satisfies Record<string, CatalogueEntry>;
