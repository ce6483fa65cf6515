import type { CatalogueEntry } from './catalog';

// biome-ignore format: one line per entry keeps the two languages side by side
export const cardTexts = {
  'card.open': { ko: '에이전트가 물어볼 게 있어요 — 열기', en: 'The agent has a question for you — open it' },

  'approval.allow': { ko: '허용', en: 'Allow' },
  'approval.deny': { ko: '거부', en: 'Deny' },
  'approval.always': { ko: '항상 허용', en: 'Always allow' },
  'approval.auto': { ko: '자동 실행됨', en: 'Ran automatically' },

  'approval.byMission': { ko: '이 미션에서는 묻지 않아요', en: 'This mission allows it' },
  'approval.byProject': { ko: '이 프로젝트에서 허용해 뒀어요', en: "You've allowed it in this project" },

  'approvalTool.platformConnect': { ko: '🔌 Zolt 서비스 연결', en: '🔌 Connect Zolt service' },
  'approvalTool.platformDeploy': { ko: '🚀 배포', en: '🚀 Deploy' },
  'approvalTool.replacesFile': { ko: '이미 있는 파일을 새 내용으로 바꿔요.', en: 'This replaces a file that already exists.' },
  'approvalTool.runGeneric': { ko: '{name} 실행', en: 'Run {name}' },
  'approvalTool.terminalRun': { ko: '💻 터미널 명령 실행', en: '💻 Run terminal command' },
  'approvalTool.workspaceApplyPatch': { ko: '📋 여러 파일 수정', en: '📋 Edit multiple files' },
  'approvalTool.workspaceEdit': { ko: '✏️ 파일 부분 수정', en: '✏️ Edit part of a file' },
  'approvalTool.workspaceWrite': { ko: '📝 파일 만들기', en: '📝 Create file' },

  'approvalInput.command': { ko: '명령: {command}', en: 'Command: {command}' },
  'approvalInput.platformConnect': { ko: '이 프로젝트를 Zolt 서비스(AI·이미지·검색·데이터)에 연결하고 키를 발급합니다.', en: 'Connects this project to Zolt services (AI, image, search, data) and issues a key.' },
  'approvalInput.platformConnectRotate': { ko: '이 프로젝트의 Zolt 키를 다시 발급합니다. 이전 키를 쓰던 배포본은 더 이상 동작하지 않습니다.', en: "Reissues this project's Zolt key. Deployments using the old key will stop working." },
  'approvalInput.target': { ko: '대상: {path}', en: 'Target: {path}' },

  'approvalDiff.everywhere': { ko: '이 파일에서 같은 곳을 모두 바꿔요', en: 'Applies to every match in this file' },
  'approvalDiff.omitted': { ko: '… {count}줄 생략', en: '… {count} unchanged' },
  'approvalDiff.replaced': { ko: '파일 전체 교체 ({before}줄 → {after}줄)', en: 'Replaces the whole file ({before} lines → {after} lines)' },
  'approvalDiff.more': { ko: '… {count}줄 더', en: '… {count} more lines' },

  'approvalSandbox.active': { ko: '🛡️ 이 프로젝트 폴더 안에서만 실행됩니다', en: '🛡️ Runs inside this project folder only' },
  'approvalSandbox.active.reads': { ko: '단, 이 폴더 밖의 파일도 읽을 수 있습니다.', en: 'But it can still read your other files.' },
  'approvalSandbox.inactive': { ko: '⚠️ 격리 없이 실행됩니다 — 컴퓨터의 다른 파일도 바뀔 수 있습니다', en: '⚠️ Runs without isolation — other files on your computer can change' },
  'approvalSandbox.inactive.platform': { ko: '이 운영체제에서는 아직 격리를 지원하지 않습니다.', en: "Isolation isn't supported on this operating system yet." },
  'approvalSandbox.inactive.needsSetup': { ko: '이 컴퓨터는 아직 격리 설정이 안 되어 있습니다. 관리자가 한 번만 설정하면 켜집니다.', en: "This computer isn't set up for isolation yet. An administrator can turn it on once." },
  'approvalSandbox.inactive.other': { ko: '격리를 시작할 수 없어 보호 없이 실행됩니다.', en: "Isolation couldn't start, so the command runs unprotected." },

  'patchOp.create': { ko: '만들기', en: 'Create' },
  'patchOp.delete': { ko: '삭제', en: 'Delete' },
  'patchOp.patchHunks': { ko: '부분 수정', en: 'Edit parts' },
  'patchOp.replace': { ko: '전체 교체', en: 'Replace all' },

  'plan.cancel': { ko: '취소', en: 'Cancel' },
  'plan.busy': { ko: '다른 작업이 끝난 뒤 다시 시도해 주세요.', en: 'Wait for the current turn, then try again.' },
  'plan.edit': { ko: '계획 편집', en: 'Edit plan' },
  'plan.editorLabel': { ko: '계획 내용', en: 'Plan text' },
  'plan.execute': { ko: '계획 승인', en: 'Approve plan' },
  'plan.feedbackPlaceholder': { ko: '수정할 점이나 구현 시 참고할 내용을 적어주세요…', en: 'Add revision feedback or an execution note…' },
  'plan.preview': { ko: '미리보기', en: 'Preview' },
  'plan.revise': { ko: '다시 계획', en: 'Revise' },
  'plan.reviewTitle': { ko: '계획 검토', en: 'Review plan' },
  'plan.saveFailed': { ko: '계획 초안을 저장하지 못했습니다. 다시 시도해 주세요.', en: "Couldn't save the plan draft. Please try again." },
  'plan.tooLong': { ko: '계획이 너무 길어요. {max}자까지 줄여 주세요.', en: 'This plan is too long. Shorten it to {max} characters.' },
  'plan.stale': { ko: '새 계획이 있어 이 카드는 더 이상 유효하지 않습니다.', en: 'A newer plan exists; this card is stale.' },
  'plan.statusAccepted': { ko: '승인됨', en: 'Approved' },
  'plan.statusCancelled': { ko: '취소됨', en: 'Cancelled' },
  'plan.statusError': { ko: '다시 시도할 수 있습니다', en: 'You can try again' },
  'plan.statusNeedsInput': { ko: '결정이 더 필요합니다', en: 'More decisions are needed' },
  'plan.statusOpen': { ko: '검토 중', en: 'In review' },
  'plan.statusRevising': { ko: '수정 중…', en: 'Revising…' },

  'choice.otherPlaceholder': { ko: '기타: 직접 입력…', en: 'Other: type your own…' },
  'choice.decisionFallback': { ko: '사용자 결정', en: 'User decision' },
  'choice.decisionTitle': { ko: '결정 기록', en: 'Decision recorded' },
  'choice.dismissed': { ko: '답변하지 않음', en: 'No answer' },
  'choice.skip': { ko: '건너뛰기', en: 'Skip' },
  'choice.submit': { ko: '보내기', en: 'Send' },

  'fillBlanks.blank': { ko: '(빈칸)', en: '(blank)' },
  'fillBlanks.otherPlaceholder': { ko: '직접 입력…', en: 'Type your own…' },
  'fillBlanks.skip': { ko: '건너뛰기', en: 'Skip' },
  'fillBlanks.submit': { ko: '완성', en: 'Done' },
} satisfies Record<string, CatalogueEntry>;
