import type { SkillLibraryEntry } from '@zolt/agent-runtime/protocol/skills';
import browser from 'lucide-static/icons/app-window.svg';
import chart from 'lucide-static/icons/chart-column.svg';
import pen from 'lucide-static/icons/file-pen-line.svg';
import flask from 'lucide-static/icons/flask-conical.svg';
import cards from 'lucide-static/icons/gallery-vertical-end.svg';
import image from 'lucide-static/icons/image.svg';
import plug from 'lucide-static/icons/plug.svg';
import deck from 'lucide-static/icons/presentation.svg';
import route from 'lucide-static/icons/route.svg';
import spark from 'lucide-static/icons/sparkles.svg';
import video from 'lucide-static/icons/square-play.svg';

/** What a skill's card shows of it. */
export interface SkillDisplay {
  title: string;
  tagline: string;
  iconKey: string;
  category?: SkillCategory;
}

export type SkillCategory = (typeof CATEGORIES)[number];

export const CATEGORIES = ['make', 'learn', 'connect'] as const;

export const SKILL_ICONS: ReadonlyMap<string, string> = new Map(
  Object.entries({ plug, image, deck, cards, chart, pen, route, browser, video, flask, spark }),
);

const FALLBACK_ICON = 'spark';

/** The shipped skills: those that come from the marketplace say nothing of their looks. */
const SHIPPED: ReadonlyMap<string, Required<SkillDisplay>> = new Map(
  (
    [
      ['zolt-platform', 'AI 기능 연결', '내 앱에 챗봇·저장 기능 붙이기', 'plug', 'connect'],
      ['zolt-project', 'Zolt 프로젝트', '문제정의부터 Product까지', 'flask', 'learn'],
      ['image', '이미지 생성', '설명만 쓰면 그림이 나와요', 'image', 'make'],
      ['ppt', '발표자료', '주제만 정하면 .pptx 완성', 'deck', 'make'],
      ['card-news', '카드뉴스', '넘겨보는 카드로 요약하기', 'cards', 'make'],
      ['data-inquiry', '데이터 탐구', '표에서 그래프, 결론까지 직접', 'chart', 'learn'],
      ['career-story', '진로 스토리', 'About Me와 진로 글 쓰기', 'pen', 'learn'],
      ['career-portfolio', '진로 캠프', '5단계로 포트폴리오 완성', 'route', 'learn'],
      ['portfolio-web', '웹 포트폴리오', '결과물을 한 장 웹으로', 'browser', 'make'],
      ['avatar-video', '미래의 나 영상', '30초 진로 소개 영상 만들기', 'video', 'make'],
    ] as const
  ).map(([name, title, tagline, iconKey, category]) => [name, { title, tagline, iconKey, category }]),
);

const ABBREVIATIONS = ['e.g.', 'i.e.', 'vs.', 'cf.', 'etc.', 'Mr.', 'Ms.', 'Dr.'];
/** Anything shorter is a greeting. */
const MIN_SENTENCE = 6;

export function resolveSkillDisplay(entry: SkillLibraryEntry): SkillDisplay {
  const { name, description, icon = '' } = entry;
  const shipped = SHIPPED.get(name);
  const category = CATEGORIES.find((known) => known === entry.category) ?? shipped?.category;
  return {
    title: entry.title?.trim() || (shipped?.title ?? name),
    tagline: entry.tagline?.trim() || (shipped?.tagline ?? firstSentence(description)),
    iconKey: SKILL_ICONS.has(icon) ? icon : (shipped?.iconKey ?? FALLBACK_ICON),
    ...(category && { category }),
  };
}

export function firstSentence(text: string): string {
  const whole = text.trim();
  const sentences = [...whole.matchAll(/[.!?](?=\s|$)/g)].map(({ index }) => whole.slice(0, index + 1));
  const isComplete = (sentence: string) =>
    sentence.length >= MIN_SENTENCE && !ABBREVIATIONS.some((short) => sentence.endsWith(short));
  return sentences.find(isComplete) ?? whole;
}
