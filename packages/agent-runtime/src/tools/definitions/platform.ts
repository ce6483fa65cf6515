import { flag, objectOf, oneOf, text } from '@zolt/agent-protocol/tools/schema-parts';
import type { OwnTool } from '@zolt/agent-protocol/tools/tool-rules';

export const platformStatusToolDefinition: OwnTool = {
  name: 'platform_status',
  description:
    "Checks this workspace's Zolt platform state: whether the user is signed in, whether the folder is connected as a project, whether a public project key is available, and the published address if there is one. Call before platform_connect / platform_deploy when unsure of the current state.",
  approvalPolicy: 'auto',
  sideEffect: 'none',
  inputSchema: objectOf({}),
};

export const platformConnectToolDefinition: OwnTool = {
  name: 'platform_connect',
  description: [
    'Connects the project to the platform\'s services for web apps: AI chat and images, image search, data storage. Makes sure that a public project key exists, caches it locally, and returns the key with a ready-to-paste snippet for the platform\'s browser script "zolt.js".',
    '',
    '- Idempotent: a valid cached key is reused.',
    '- When a key exists on the server but is not cached locally, issuing a new one would break apps that were deployed earlier, so that case requires allowRotate: true.',
    "- Needs the user's approval, because it issues or rotates a key and writes to the workspace.",
    '- Load the "zolt-platform" skill to learn how the script is used.',
  ].join('\n'),
  approvalPolicy: 'approval_required',
  sideEffect: 'writes_workspace',
  inputSchema: objectOf(
    {},
    {
      allowRotate: flag(
        'Set true ONLY after platform_connect reported needs_rotation and rotating is acceptable (old embedded keys stop working).',
      ),
    },
  ),
};

export const platformDeployToolDefinition: OwnTool = {
  name: 'platform_deploy',
  description: [
    'Publishes the project to its public address, in the same way as the app\'s publish button ("배포", in the project menu: "링크로 공개", in English "Publish as a link"): builds it when package.json has a build script (output in "dist/"), packs and uploads it, and returns the public address.',
    '',
    "- Needs the user's approval.",
    '- Web projects only: static files are served, and an index.html is required.',
  ].join('\n'),
  approvalPolicy: 'approval_required',
  sideEffect: 'runs_command',
  inputSchema: objectOf({
    summary: text('One sentence on what is being published and why — shown on the approval card.'),
  }),
};

export const generateImageToolDefinition: OwnTool = {
  name: 'generate_image',
  description: [
    'Generates an image from a text prompt, saves it as a PNG in the project (default images/<name>.png) and shows it in the preview pane. Use it when the user asks to create, draw or generate an image, illustration, icon, logo or background.',
    '',
    '- Write a vivid, detailed English prompt that describes subject, style, composition, colours and mood.',
    '- Requires the user to be signed in to ZOLT.',
    '- Load the `image` skill for guidance on prompts and aspects.',
  ].join('\n'),
  approvalPolicy: 'approval_required',
  sideEffect: 'writes_workspace',
  inputSchema: objectOf(
    {
      prompt: text(
        'Detailed image description (English works best): subject, style, composition, colors, mood. No embedded text unless asked.',
      ),
    },
    {
      aspect: oneOf(
        ['square', 'portrait', 'landscape'],
        'Aspect ratio. square=1024x1024 (default), portrait=1024x1536, landscape=1536x1024.',
      ),
      quality: oneOf(
        ['low', 'medium', 'high'],
        'Render quality. Default medium. Use high for hero/final art.',
      ),
      fileName: text(
        'Optional output path relative to the project (e.g. images/hero.png). Defaults to images/<slug>.png.',
      ),
    },
  ),
};

export const generateAvatarVideoToolDefinition: OwnTool = {
  name: 'generate_avatar_video',
  description: [
    'Makes a "future self" career-intro storyboard video of about 20-30 seconds: a prompt-generated adult version of the student greets the camera (lip-synced Korean), is seen doing the future job (footage with voice-over), and closes facing the camera. The input is a portrait prompt and 2-6 narration beats; one voice and one consistent face are used throughout.',
    '',
    '- NEVER uses a real student photo (prompt-only, minor-likeness policy).',
    '- Saves the mp4 into the project and shows it in the preview. Takes 6-12 minutes (continues in the background and auto-saves if slow).',
    '- Requires the user to be signed in to ZOLT.',
    '- Load the `avatar-video` skill for the flow and the rules for writing beats.',
  ].join('\n'),
  approvalPolicy: 'approval_required',
  sideEffect: 'writes_workspace',
  inputSchema: objectOf(
    {
      portraitPrompt: text(
        'English description of the student\'s future adult self for the anchor portrait: profession, outfit, vibe (the service adds the framing). No real minor\'s face. Example: "a confident young woman doctor in a white coat, stethoscope, in a bright hospital".',
      ),
      beats: {
        type: 'array',
        description:
          "Storyboard beats in final order. Recommended: talk(인사) → work ×1-2(일하는 모습) → talk(마무리). Each beat's text is ONE Korean sentence (≤100 chars) spoken by the same voice.",
        minItems: 2,
        maxItems: 6,
        items: objectOf(
          {
            kind: oneOf(
              ['talk', 'work'],
              'talk = lip-synced front-facing cut. work = silent b-roll of the person doing the job + narration voiceover.',
            ),
            text: text('Korean narration for this beat (1 sentence, ≤100 chars; ~25-60 chars ≈ 5-12s).'),
          },
          {
            scene: text(
              'work only: English still prompt of the same person doing the job, e.g. "examining an x-ray in a hospital room". The server locks the face to the portrait.',
            ),
            motion: text(
              'work only: English motion for the silent footage, e.g. "she points at the x-ray and nods, steady camera, no cuts".',
            ),
          },
        ),
      },
      voice: oneOf(
        ['alloy', 'echo', 'fable', 'onyx', 'nova', 'shimmer', 'coral'],
        'Korean TTS voice — MATCH THE PERSONA: 여성 미래자아 → shimmer/coral, 남성 → onyx/echo, 중성 → alloy/nova. Not voice cloning.',
      ),
    },
    {
      resolution: oneOf(['480p', '720p'], 'Talking-cut resolution (default 480p; 720p ≈ 2x cost).'),
      fileName: text('Optional output mp4 path relative to the project. Default videos/<slug>.mp4.'),
    },
  ),
};
