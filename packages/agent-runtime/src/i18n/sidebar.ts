import type { CatalogueEntry } from './catalog';

// biome-ignore format: one line per entry keeps the two languages side by side
export const sidebarTexts = {
  'sidebar.convEmpty': { ko: '아직 대화 기록이 없습니다. 아래 채팅을 시작해 보세요.', en: 'No conversations yet. Start a chat below.' },
  'sidebar.convUnknown': { ko: '지금은 대화 목록을 불러올 수 없어요. 연결되면 바로 보여 드릴게요.', en: "Can't load your conversations right now. They'll show up here once Zolt is connected again." },
  'sidebar.toggle': { ko: '사이드바 토글', en: 'Toggle sidebar' },
  'sidebar.convEmptyHere': { ko: '이 프로젝트에서 시작한 대화가 아직 없어요.', en: 'No conversations started in this project yet.' },
  'sidebar.convEmptyElsewhere': { ko: '다른 곳에서 시작한 대화는 그 프로젝트나 자유 작업실에 있어요.', en: 'Chats you started elsewhere are in their own project or in the free studio.' },
  'sidebar.splitterLabel': { ko: '사이드바 크기 조절', en: 'Resize the sidebar' },

  'conv.newFailed': { ko: '새 대화 시작 실패: {error}', en: 'Failed to start a new chat: {error}' },
  'conv.previous': { ko: '이전 대화', en: 'Previous chat' },
  'conv.switchFailed': { ko: '대화 전환 실패: {error}', en: 'Failed to switch chat: {error}' },
  'conv.unsaved': { ko: '지금은 대화를 이 컴퓨터에 저장할 수 없어요. 저장 공간이 가득 찼는지 확인해 보세요. 공간이 생기면 바로 저장돼요.', en: "This chat can't be saved on your computer right now. Check whether the disk is full. It will be saved as soon as there's room." },
  'conv.running': { ko: '작업 중', en: 'Working' },
  'conv.awaiting': { ko: '확인이 필요해요', en: 'Needs you' },
  'conv.scope.elsewhere': { ko: '다른 폴더', en: 'elsewhere' },
  'conv.scope.openElsewhereFailed': { ko: '그 대화가 있는 폴더로 옮겨가지 못했어요. 프로젝트를 먼저 열어 주세요.', en: 'Could not move to the folder that conversation lives in. Open that project first.' },
  'conv.delete': { ko: '대화 삭제', en: 'Delete conversation' },
  'conv.deleteFailed': { ko: '대화를 삭제하지 못했습니다.', en: "Couldn't delete the conversation." },

  'convGroup.last30Days': { ko: '지난 30일', en: 'Last 30 days' },
  'convGroup.last7Days': { ko: '지난 7일', en: 'Last 7 days' },
  'convGroup.older': { ko: '이전', en: 'Older' },
  'convGroup.today': { ko: '오늘', en: 'Today' },
  'convGroup.yesterday': { ko: '어제', en: 'Yesterday' },

  'tabs.close': { ko: '탭 닫기', en: 'Close tab' },
  'tabs.closeHint': { ko: '탭을 닫아도 작업은 계속됩니다', en: 'Closing a tab does not stop the work' },
  'tabs.label': { ko: '열려 있는 대화', en: 'Open conversations' },

  'user.fallbackName': { ko: 'Zolt 사용자', en: 'Zolt user' },

  'role.admin': { ko: '관리자', en: 'Admin' },
  'role.student': { ko: '학생', en: 'Student' },
  'role.teacher': { ko: '선생님', en: 'Teacher' },

  'account.appVersion': { ko: '앱 버전', en: 'App version' },
  'account.defaultUser': { ko: 'Zolt 사용자', en: 'Zolt user' },
  'account.manageProfile': { ko: '프로필 관리', en: 'Manage profile' },
  'account.menu': { ko: '계정 메뉴', en: 'Account menu' },
  'account.signOut': { ko: '로그아웃', en: 'Sign out' },

  'lobby.title': { ko: '로비', en: 'Lobby' },
  'lobby.allSkills': { ko: '전체 스킬', en: 'All skills' },

  'nowCard.label': { ko: '지금 미션', en: 'Current mission' },

  'titlebar.appMenu': { ko: '앱 메뉴', en: 'App menu' },
} satisfies Record<string, CatalogueEntry>;
