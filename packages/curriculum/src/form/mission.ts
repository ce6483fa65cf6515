import type { MissionAnswerBox, MissionArchive, MissionPrompt } from '@zolt/agent-protocol/course/curriculum';
import type { LocalizedLabel, MissionSpec, MissionValidator } from '@zolt/agent-protocol/course/mission-spec';

/** A check with the texts that the student reads. They are shown as plain text, so they contain no Markdown. */
export type Check = MissionValidator & {
  /** Says what the check looks for, never that the work is good. */
  name: LocalizedLabel;
  /** What the student can do next. Not needed for test commands, which explain their own failures. */
  whenFailed?: LocalizedLabel;
};

/** A mission with its checks and texts. If two texts must match exactly, the mission's file has a constant for them. */
export interface Mission extends Omit<MissionSpec, 'validators'> {
  checks: Check[];
  /** What the student does, in one sentence. Defaults to the beginning of the brief. */
  summary?: LocalizedLabel;
  /** The folder of the lesson page that the mission opens. */
  lesson?: string;
  /** The page that shows the result of the mission. */
  artifact?: string;
  answer?: MissionAnswerBox;
  /** The message that the brief asks the student to send word for word. */
  starter?: LocalizedLabel;
  /** With a pane open beside the chat, the placeholder has room for about 50 letters in English, 30 in Korean. */
  prompt?: MissionPrompt;
  archive?: MissionArchive;
}

/** Returns the mission without the fields that have their own tables, such as `MISSION_LESSONS`. */
export function missionSpec(mission: Mission): MissionSpec {
  const { checks, summary, lesson, artifact, answer, starter, prompt, archive, ...spec } = mission;
  return { ...spec, validators: checks.map(({ name, whenFailed, ...validator }) => validator) };
}
