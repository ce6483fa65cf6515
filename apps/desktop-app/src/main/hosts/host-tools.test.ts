/*
 * Tests the agents' tools through the whole main process, started on a test computer with a
 * scripted model. A test queues model replies with `script`, acts as the page through `ask`, and
 * reads what the page was sent through `events`. A turn uses one scripted reply for each model
 * request, so a reply with tool calls needs another reply after it. What the tools returned is
 * checked in the last request that the model received.
 */
import { access, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { startToolServer } from '@zolt/agent-runtime/mcp/testing/tool-server';
import { IPC_CHANNELS } from '@zolt/agent-runtime/protocol';
import type { VersionCreatedPayload } from '@zolt/agent-runtime/sync/records';
import { desktopToolUniverse } from '@zolt/agent-runtime/tools/definitions/desktop-tools';
import { callTool } from '@zolt/local-services/model-reply';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createTestComputer, type TestComputer } from '../testing/start-main';

let computer: TestComputer;
beforeEach(async () => {
  computer = await createTestComputer();
});
afterEach(() => computer.close());

async function start() {
  const main = await computer.start();
  main.window.finishLoading();
  return main;
}

/**
 * A request carries the conversation so far, so the last one holds the results of earlier tool
 * calls too. Read this only after the turn has reached the request in question.
 */
const toolResults = () =>
  computer.services
    .modelRequests()
    .at(-1)
    ?.messages.flatMap((message) => (message.role === 'tool_result' ? message.content : []));

it('shows an agent’s question cards one by one, so that a reloaded page can restore the open one', async () => {
  const { ask, events } = await start();
  const questions = [{ question: 'Which?', header: 'Game', options: [{ label: 'Maze' }, { label: 'Quiz' }] }];
  const worksheet = { lines: [{ text: 'I am {name}.' }], blanks: [{ id: 'name', type: 'text' }] };
  // Both cards are called in one reply, so only the handling of the cards can keep the second one
  // back until the first is answered.
  computer.services.script(
    [callTool('ask_choice', { questions }, 'q1'), callTool('fill_blanks', worksheet, 'w1')],
    'Thank you.',
  );
  const sending = ask('SEND_MESSAGE', { text: 'ask me' });
  await vi.waitFor(() => expect(events('ASK_CHOICE_REQUEST')).toHaveLength(1));
  const [card] = events('ASK_CHOICE_REQUEST');
  const history = await ask('GET_HYDRATED_HISTORY');
  // The restored card must equal the one that was sent as an event, so that a reloaded page shows
  // the same question and can answer it.
  expect(history.workflow?.pendingQuestion).toEqual(card);
  expect(events('FILL_BLANKS_REQUEST')).toEqual([]);

  const conversationId = history?.conversationId;
  const answer = { questionId: '0', question: 'Which?', header: 'Game', selected: ['Maze'] };
  // The request id is the id of the tool call in the script.
  await ask('ASK_CHOICE_DECISION', { conversationId, requestId: 'q1', answers: [answer] });
  await vi.waitFor(() => expect(events('FILL_BLANKS_REQUEST')).toHaveLength(1));
  const [sheet] = events('FILL_BLANKS_REQUEST');
  expect((await ask('GET_HYDRATED_HISTORY')).pendingFillBlanks).toEqual(sheet);
  await ask('FILL_BLANKS_DECISION', { conversationId, requestId: 'w1', answers: { name: 'Mina' } });

  expect(await sending).toMatchObject({ stopReason: 'end_turn' });
  expect(toolResults()).toMatchObject([
    { text: expect.stringContaining('- Which? → Maze') },
    { text: expect.stringContaining('- I am Mina.') },
  ]);
});

it('runs a sub-agent, whose commands the student approves in the same conversation', async () => {
  const { ask, events } = await start();
  const task = { description: 'Count', prompt: 'Count the files.', subagent_type: 'general' };
  const command = { title: 'Count', summary: '', purpose: 'other', command: 'ls | wc -l' };
  // The replies are used in this order: the main agent starts the sub-agent, the sub-agent asks
  // for a command, the sub-agent answers `Three.`, and the main agent answers `Done.`.
  computer.services.script(
    [callTool('agent', task)],
    [callTool('terminal_run', command, 't1')],
    'Three.',
    'Done.',
  );
  const sending = ask('SEND_MESSAGE', { text: 'how many files?' });
  await vi.waitFor(() => expect(events('APPROVAL_REQUEST')).toHaveLength(1));
  const { conversationId } = await ask('GET_HYDRATED_HISTORY');
  // The decision names the main conversation, although the call `t1` came from the sub-agent. A
  // denial does not end the sub-agent, which still gives its answer.
  await ask('APPROVAL_DECISION', { conversationId, toolUseId: 't1', approved: false });
  expect(await sending).toMatchObject({ stopReason: 'end_turn' });
  // The main agent sees only the sub-agent's final answer, not the result of the denied command.
  expect(toolResults()).toEqual([{ type: 'text', text: 'Three.' }]);
});

it('keeps an agent in the background from seeing or using the preview, and tells it why', async () => {
  const { ask, events, window } = await start();
  for (const name of ['index.html', 'preview-bridge.js']) await writeFile(join(computer.folder, name), '');
  let goOn = () => {};
  const until = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  const steps = [
    callTool('preview_click', { selector: 'button' }),
    callTool('preview_type', { selector: 'input', text: 'x' }),
    callTool('preview_open', { path: 'index.html' }),
    callTool('browser_open', { url: 'https://example.com/' }),
    callTool('preview_screenshot', {}),
    callTool('preview_console', {}),
    callTool('generate_image', { prompt: 'a cat' }, 'picture'),
  ];
  // The wait holds back the tool calls until the conversation has left the screen and a preview is
  // open.
  computer.services.script([{ type: 'wait', until }, ...steps], 'Done.');
  const sending = ask('SEND_MESSAGE', { text: 'try it out' });
  // The turn must have reached the model before the new conversation is opened, so that it goes on
  // in the background.
  await vi.waitFor(() => expect(computer.services.modelRequests()).toHaveLength(1));
  await ask('NEW_CONVERSATION');

  const { url } = await ask('PREVIEW_STATIC_ENSURE');
  const bounds = { x: 0, y: 0, width: 300, height: 300 };
  await window.tell(IPC_CHANNELS.PREVIEW_VIEW_SHOW, { url, bounds });
  const [view] = window.views;
  view?.finishLoading();
  // Gives the preview a script answer and a picture, so that a tool that reached it would have
  // something to return.
  view?.answerScripts(() => ({ detail: 'button' }));
  view?.setPicture(Buffer.from('private'));
  goOn();
  await vi.waitFor(() => expect(events('APPROVAL_REQUEST')).toHaveLength(1));
  // The id is taken from the event, because the hydrated history would now describe the new
  // conversation on screen.
  const [{ conversationId }] = events('APPROVAL_REQUEST') as [{ conversationId: string }];
  await ask('APPROVAL_DECISION', { conversationId, toolUseId: 'picture', approved: true });
  await expect(sending).rejects.toThrow('conversation_switched'); // the turn itself has ended normally
  // There is still one view, it has loaded only the page's own URL, and no script has run in it.
  expect([window.views.length, view?.loads, view?.scripts]).toEqual([1, [url], []]);
  expect(events('PREVIEW_OPEN')).toEqual([]);
  // Of the seven calls, the first five are refused with an error. The last two, the console and
  // the picture, return text.
  const refused = steps.slice(0, -2).map(() => 'error');
  expect(toolResults()?.map(({ type }) => type)).toEqual([...refused, 'text', 'text']);
  // Leaves out only the picture, which needs no preview. The console result is not an error, but
  // it must also say that the conversation is not on screen.
  for (const result of toolResults()?.slice(0, -1) ?? [])
    expect(JSON.stringify(result)).toContain('이 대화는 화면에 없어');
});

it('remembers what an agent has read when the student returns to its project', async () => {
  const { ask, events } = await start();
  const { projectId, folderPath } = await ask('SYNC_NEW_PROJECT', { name: 'Cats', slug: 'cats' });
  const file = join(folderPath, 'a.txt');
  await writeFile(file, 'old');
  computer.services.script([callTool('workspace_read_file', { path: 'a.txt' })], 'Read.');
  await ask('SEND_MESSAGE', { text: 'read it' });
  const { conversationId } = await ask('GET_HYDRATED_HISTORY');
  // A folder swap stops the front host and the parked ones. The conversation is therefore
  // continued by a host that did not read the file itself.
  await ask('SYNC_NEW_PROJECT', { name: 'Dogs', slug: 'dogs' });
  await ask('SYNC_OPEN_PROJECT', projectId);
  await ask('SWITCH_CONVERSATION', { clientId: conversationId });

  // Overwrites the file without reading it again in this turn, so the write depends on the read
  // from before the switch.
  const write = { title: 'New', summary: '', file_path: 'a.txt', content: 'new' };
  computer.services.script([callTool('workspace_write', write, 't1')], 'Done.');
  const sending = ask('SEND_MESSAGE', { text: 'write it' });
  await vi.waitFor(() => expect(events('APPROVAL_REQUEST')).toHaveLength(1));
  await ask('APPROVAL_DECISION', { conversationId, toolUseId: 't1', approved: true });
  await sending;
  expect(await readFile(file, 'utf8')).toBe('new');
});

it('restores the files from before an answer, even if it changed them while another chat got an answer', async () => {
  const { ask, events } = await start();
  const { folderPath } = await ask('SYNC_NEW_PROJECT', { name: 'Game', slug: 'game' });
  await writeFile(join(folderPath, 'idea.txt'), 'a maze');
  const write = { title: 'New', summary: '', file_path: 'game.html', content: 'maze' };
  // Starts polling at once and resolves when the file exists. As a wait in the script, it keeps
  // the second chat's answer open until the first chat has written the file.
  const written = vi.waitFor(() => access(join(folderPath, 'game.html')));
  const look = { description: 'Look', prompt: 'Look around.', subagent_type: 'explore' };
  computer.services.script(
    [callTool('workspace_write', write, 't1')],
    [callTool('agent', look)], // may only read
    'An idea.',
    [{ type: 'wait', until: written }],
  );
  const building = ask('SEND_MESSAGE', { text: 'build it' });
  await vi.waitFor(() => expect(events('APPROVAL_REQUEST')).toHaveLength(1));
  const { conversationId } = await ask('GET_HYDRATED_HISTORY');

  await ask('NEW_CONVERSATION');
  const explaining = ask('SEND_MESSAGE', { text: 'what is a loop?' });
  // The four requests are the first chat's write, the second chat's call of a sub-agent, the
  // sub-agent's answer, and the second chat's next request, which now waits for the file.
  await vi.waitFor(() => expect(computer.services.modelRequests()).toHaveLength(4));
  // Holds the first chat's last reply until the second chat has finished. The first turn thus
  // begins before the other one and ends after it, with its file change in between.
  computer.services.script([{ type: 'wait', until: explaining }]);
  await ask('APPROVAL_DECISION', { conversationId, toolUseId: 't1', approved: true });
  await expect(building).rejects.toThrow('conversation_switched'); // the turn itself has ended normally

  // The first chat was the first to send a message, so the first stream event belongs to its turn.
  const [started] = events('STREAM_EVENT') as [{ event: { turnId: string } }];
  const findVersion = () =>
    (events('SYNC_VERSION_CREATED') as VersionCreatedPayload[]).find(
      ({ source, sourceTurnId }) => source === 'ai_turn' && sourceTurnId === started.event.turnId,
    );
  await vi.waitFor(() => expect(findVersion()).toBeDefined());
  // The parent of the turn's version is the state before the answer. It must contain `idea.txt`,
  // which was written by hand before the turn, but not `game.html`.
  await ask('SYNC_RESTORE_VERSION', { versionId: findVersion()?.parentVersionId });
  expect(await readdir(folderPath)).toContain('idea.txt');
  expect(await readdir(folderPath)).not.toContain('game.html');
});

it('does not wait for a tool server, and adds its tools once the agent is idle', async () => {
  // One promise holds back both the tool server and the first model reply, so the first turn is
  // still running when the server answers.
  let answer = () => {};
  const until = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const server = await startToolServer({ until });
  const data = join(computer.folder, 'data');
  await mkdir(data);
  await writeFile(join(data, 'mcp.json'), JSON.stringify({ servers: { docs: { url: server.url } } }));
  const offered = () =>
    computer.services
      .modelRequests()
      .at(-1)
      ?.tools.map(({ name }) => name);

  const { ask } = await start();
  computer.services.script(
    [
      { type: 'wait', until },
      { type: 'assistant_text_delta', text: 'One.' },
    ],
    'Two.',
  );
  const first = ask('SEND_MESSAGE', { text: 'one' });
  // An exact match with the built-in tools shows that the message was sent without waiting for the
  // server.
  await vi.waitFor(() => expect(offered()).toEqual(desktopToolUniverse().map(({ name }) => name)));
  answer();
  expect(await first).toMatchObject({ stopReason: 'end_turn' });
  expect(await ask('GET_MCP_STATUS')).toMatchObject({ tools: 5, servers: [{ name: 'docs', failed: false }] });

  // An attempt sends a whole message, so it scripts a reply of its own. The interval of 600 ms is
  // longer than the 500 ms between idle checks, which leaves the agent idle long enough to be
  // rebuilt.
  await vi.waitFor(
    async () => {
      computer.services.script('Again.');
      await ask('SEND_MESSAGE', { text: 'again' });
      // The name joins the server's key in `mcp.json`, `docs`, with the name of its tool.
      expect(offered()).toContain('mcp__docs__get_file');
    },
    { interval: 600 },
  );
  server.close();
});
