import { flag, objectOf, text, texts } from '@zolt/agent-protocol/tools/schema-parts';
import type { OwnTool } from '@zolt/agent-protocol/tools/tool-rules';

export const askChoiceToolDefinition: OwnTool = {
  name: 'ask_choice',
  description: [
    'Asks the user short multiple-choice questions and waits for the answer. The card shows clickable options and, always, an "Other" entry for free text; the choice comes back in this same turn.',
    '',
    "- Use it for scaffolded and learning interactions, and for decisions that are genuinely the user's: let them choose instead of deciding for them.",
    '- Do not use it for routine work that you can decide yourself.',
    '- Ask 1-4 questions with 2-4 options each. Put a recommended option first and add "(추천)" to its label, or "(recommended)" when you write in English.',
  ].join('\n'),
  approvalPolicy: 'auto',
  sideEffect: 'none',
  inputSchema: objectOf({
    questions: {
      type: 'array',
      description: '1-4 multiple-choice questions to ask the user.',
      minItems: 1,
      maxItems: 4,
      items: objectOf(
        {
          question: text('The full question shown to the user (one sentence).'),
          header: text('Very short label/chip for the question (≤12 chars).'),
          options: {
            type: 'array',
            description: '2-4 mutually exclusive choices.',
            minItems: 2,
            maxItems: 4,
            items: objectOf(
              { label: text('Short choice text (1-5 words).') },
              { description: text('One sentence on what this choice means (optional).') },
            ),
          },
        },
        {
          requirementId: text(
            'Stable requirement id supplied by the active workflow policy. Omit for ordinary clarification questions.',
          ),
          multiSelect: flag('Allow choosing multiple options (default false).'),
        },
      ),
    },
  }),
};

export const fillBlanksToolDefinition: OwnTool = {
  name: 'fill_blanks',
  description: [
    'Shows the student a fill-in-the-blank worksheet: sentence frames whose blanks are completed inline. The filled answers come back in this same turn.',
    '',
    '- Use it for scaffolded writing, where students complete their own sentences. Choice blanks (radio) and free-text blanks can be mixed.',
    '- Write each blank in a line as {blankId}, and define it in `blanks`.',
    '- Prefer it to `ask_choice` when the student completes sentences rather than picking one option.',
    '- 1-8 lines; each {blankId} needs a matching blank and vice versa. If this tool is unavailable, fall back to ask_choice.',
  ].join('\n'),
  approvalPolicy: 'auto',
  sideEffect: 'none',
  inputSchema: objectOf(
    {
      lines: {
        type: 'array',
        description: 'Sentence frames in order. Mark each blank as {blankId}.',
        minItems: 1,
        maxItems: 8,
        items: objectOf({
          text: text('A sentence with {blankId} placeholders, e.g. "내가 되고 싶은 직업은 {job} 입니다."'),
        }),
      },
      blanks: {
        type: 'array',
        description: 'One entry per {blankId} used in lines.',
        minItems: 1,
        maxItems: 12,
        items: objectOf(
          {
            id: text('Matches a {id} in some line. ^[a-z][a-z0-9_]*$.'),
            type: { type: 'string', enum: ['text', 'choice'] },
          },
          {
            placeholder: text('text: faint hint inside the input.'),
            suggestions: texts(
              'text: up to 6 tappable candidate chips that fill the input (still editable).',
            ),
            multiline: flag('text: use a small multi-line box.'),
            options: texts('choice: 2-6 mutually exclusive option labels.'),
            allowOther: flag('choice: add a free-text option labelled "직접 입력".'),
            optional: flag('Blank may be left empty without blocking submit.'),
          },
        ),
      },
    },
    {
      title: text('Worksheet title, ≤40 chars (optional).'),
      intro: text('One-line instruction shown above the frames (optional).'),
      submitLabel: text('Submit button label (optional; default 완성).'),
    },
  ),
};
