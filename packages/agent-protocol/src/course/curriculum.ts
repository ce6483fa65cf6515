import type { UnlockRule } from './capabilities';
import type { LocalizedLabel, MissionSpec } from './mission-spec';

/** One project of the course, with its missions in the order in which students take them. */
export interface ProjectPack {
  id: string;
  /** Id of the starter folder. In a downloaded curriculum, it may differ from the pack's id. */
  templateId: string;
  /** Defaults to "academy". */
  space?: 'academy' | 'lab' | 'studio' | 'frontier';
  title: LocalizedLabel;
  tagline: LocalizedLabel;
  learns: LocalizedLabel;
  estimatedMinutes: number;
  /** Without a rule, the pack is open from the start. */
  unlock?: UnlockRule;
  missions: MissionSpec[];
}

/** One section of a pack's mission map. */
export interface PackUnit {
  title: LocalizedLabel;
  missionIds: string[];
}

/** Files in the project's root folder that are moved to ".history/{folder}" when a mission starts. */
export interface MissionArchive {
  folder: string;
  files: string[];
}

/** A text box on the now card. Its text is saved as a Markdown file in the project's root folder. */
export interface MissionAnswerBox {
  file: string;
  label: LocalizedLabel;
  /** Shown while the box is empty, never saved. */
  placeholder: LocalizedLabel;
}

/** What the composer offers while a mission runs. */
export interface MissionPrompt {
  placeholder: LocalizedLabel;
  /** One to three suggested requests. A click puts one into the composer. */
  chips: LocalizedLabel[];
}
