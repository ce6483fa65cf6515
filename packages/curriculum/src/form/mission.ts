import type { MissionAnswerBox, MissionArchive, MissionPrompt } from '@zolt/agent-protocol/course/curriculum';
import type { LocalizedLabel, MissionSpec, MissionValidator } from '@zolt/agent-protocol/course/mission-spec';

/** A check with the words that the student reads beside it. They stand there as plain text, without Markdown. */
export type Check = MissionValidator & {
  /** What is looked at, never that it is good. */
  name: LocalizedLabel;
  /** What to do next; a test command explains its failure itself. */
  whenFailed?: LocalizedLabel;
};

/** A mission and all that belongs to it. What must agree letter for letter is one constant of its file. */
export interface Mission extends Omit<MissionSpec, 'validators'> {
  checks: Check[];
  /** What the student does, in one sentence; the beginning of the brief when absent. */
  summary?: LocalizedLabel;
  /** The folder of the lesson page that the mission opens. */
  lesson?: string;
  /** The page that shows what the finished mission made. */
  artifact?: string;
  answer?: MissionAnswerBox;
  /** The sentence that the brief has the student send unchanged. */
  starter?: LocalizedLabel;
  /** Its placeholder is one line beside the open pane: some 50 letters in English, 30 in Korean. */
  prompt?: MissionPrompt;
  archive?: MissionArchive;
}

/** The mission without what only the tables hold. */
export function missionSpec(mission: Mission): MissionSpec {
  const { checks, summary, lesson, artifact, answer, starter, prompt, archive, ...spec } = mission;
  return { ...spec, validators: checks.map(({ name, whenFailed, ...validator }) => validator) };
}
