import type { UnlockRule } from './capabilities';
import type { LocalizedLabel, MissionSpec } from './mission-spec';

/** One project of the course and its missions, in the order in which they are taken. */
export interface ProjectPack {
  id: string;
  /** The starter folder's id; the same as the pack's. */
  templateId: string;
  /** "academy" when absent. */
  space?: 'academy' | 'lab' | 'studio' | 'frontier';
  title: LocalizedLabel;
  tagline: LocalizedLabel;
  learns: LocalizedLabel;
  estimatedMinutes: number;
  /** Open from the start when absent. */
  unlock?: UnlockRule;
  missions: MissionSpec[];
}

/** One section of a pack's mission map. */
export interface PackUnit {
  title: LocalizedLabel;
  missionIds: string[];
}

/** The files at the project's top that a mission moves into ".history/{folder}" when it starts. */
export interface MissionArchive {
  folder: string;
  files: string[];
}

/** The box on the now card whose text becomes a Markdown file at the project's top. */
export interface MissionAnswerBox {
  file: string;
  label: LocalizedLabel;
  /** Shown while the box is empty, never saved. */
  placeholder: LocalizedLabel;
}

/** What the composer offers while a mission runs. */
export interface MissionPrompt {
  placeholder: LocalizedLabel;
  /** One to three requests; a tap puts one into the composer. */
  chips: LocalizedLabel[];
}
