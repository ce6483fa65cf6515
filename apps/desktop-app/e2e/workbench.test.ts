import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { startLocalServices } from '@zolt/local-services/local-services';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { waitForProjectFolder } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;

async function start(after?: RunningApp): Promise<void> {
  app = await launchApp(
    after ? { after } : { services: await startLocalServices({ firstProject: 'My first project' }) },
  );
  await app.page.setViewportSize({ width: 1400, height: 800 });
  await waitForProject('My first project');
}

beforeEach(() => start());
afterEach(() => app.stop());

it('adds a file to the project when it is dropped on the drawer, and shows it', async () => {
  const { page } = app;
  const project = await waitForProjectFolder(page);
  await openDrawer('Files');
  await page.getByText('Empty').waitFor();
  await page.evaluate(`{
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(['고양이'], 'cats.txt'));
    const drop = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true });
    document.getElementById('file-tree').dispatchEvent(drop);
  }`);
  await page.locator('#file-viewer-code', { hasText: '고양이' }).waitFor();
  expect(await readFile(join(project, 'cats.txt'), 'utf8')).toBe('고양이');
});

it('saves all of a note despite a project switch, a lost connection or a closed window', async () => {
  const savedNotes = () =>
    app.services.requests
      .filter(({ method, path }) => method === 'PUT' && path.endsWith('/notes'))
      .map(({ body }) => (body as { content: string }).content);
  const expectNote = (text: string) => expect.poll(() => note().inputValue()).toBe(text);

  await openDrawer('Notes');
  await write('cats');
  await switchTo('Free studio');
  await app.page.getByText('Select a project to start writing notes.').waitFor();
  expect(savedNotes()).toEqual(['cats']);
  await switchTo('My first project');
  await expectNote('cats');

  app.services.disturb(({ method, path }) =>
    method === 'PUT' && path.endsWith('/notes') ? 'lost' : undefined,
  );
  await write('cats and dogs');
  await app.page.getByText('Save failed — retry').waitFor();
  await write('cats, dogs and mice');
  await app.quit();
  app.services.disturb(() => undefined);
  await start(app);
  await expectNote('cats, dogs and mice');
  await expect.poll(savedNotes).toContain('cats, dogs and mice');

  await write('only birds');
  await app.quit();
  await start(app);
  await expectNote('only birds');

  async function write(text: string): Promise<void> {
    await note().and(app.page.locator(':read-write')).fill(text);
  }
});

it('keeps a new note when the previous project’s note arrives late', async () => {
  const { page, services } = app;
  services.platform.createProject(services.accounts.newcomer, 'Cat cafe');
  let release = () => {};
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  services.disturb(({ path }) => (path.endsWith('/notes') ? held : undefined));
  await openDrawer('Notes');
  await page.getByText('Loading…').waitFor();
  expect(await note().isEditable()).toBe(false);
  const arrival = page.evaluate(
    'zolt.getActiveSyncProject().then(({ projectId }) => zolt.notesGet(projectId)).catch(() => undefined)',
  );
  await expect.poll(() => services.requests.filter(({ path }) => path.endsWith('/notes')).length).toBe(2);
  services.disturb(() => undefined);
  await switchTo('Cat cafe');
  await expect.poll(() => note().isEditable()).toBe(true);
  await note().fill('tea');
  release();
  await arrival; // the drawer's earlier request for the old note has been answered by now, too
  expect(await note().inputValue()).toBe('tea');
});

/** Opens the pane, which is closed while the project is empty, and selects a tab. */
async function openDrawer(name: string): Promise<void> {
  await app.page.locator('#pane-toggle[aria-pressed="false"]').click();
  await app.page.getByRole('tab', { name }).click();
}

const note = () => app.page.getByRole('textbox', { name: 'Project notes' });

async function switchTo(project: string): Promise<void> {
  const { page } = app;
  await page.locator('#active-project').click();
  await page.getByRole('button', { name: 'Switch project' }).click();
  await page.getByRole('button', { name: new RegExp(`^${project}`) }).click();
  await waitForProject(project);
}

async function waitForProject(name: string): Promise<void> {
  await app.page.locator('#active-project:not([aria-busy="true"])', { hasText: name }).waitFor();
}
