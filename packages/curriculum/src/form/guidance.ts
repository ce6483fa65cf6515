import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import { paragraphs } from './text';

/** Gives a pack's missions their guidance: the mission's own text, then the rules of the whole pack. */
export function guidanceWith(rules: LocalizedLabel): (ko: string, en: string) => LocalizedLabel {
  return (ko, en) => paragraphs({ ko, en }, rules);
}
