import type { PublicRoute } from './http';

/** Path of a page that the student can pair with the app on their computer. */
export const OFFICE_PATH = '/office';

/** Serves the page, and the list of origins from which the app accepts requests. */
export const officeRoutes: PublicRoute[] = [
  {
    method: 'GET',
    path: new RegExp(`^${OFFICE_PATH}$`),
    isPublic: true,
    answer(_request, response) {
      response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(PAGE);
    },
  },
  {
    method: 'GET',
    path: /^\/v2\/office-origins$/,
    isPublic: true,
    // The student may open the page under either host name.
    answer: ({ headers: { host = '' } }) => ({
      origins: ['127.0.0.1', 'localhost'].map((name) => `http://${name}${host.replace(/^[^:]*/, '')}`),
    }),
  },
];

/** Open the page with `?port=` if the app does not listen on its default port. */
const PAGE = `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Web office</title>
<style>
  :root { color-scheme: light dark; font: 16px/1.6 system-ui, sans-serif; }
  body { max-width: 1000px; margin: 0 auto; padding: 24px; }
  [hidden] { display: none !important; }
  #office { display: grid; grid-template-columns: 240px minmax(0, 1fr); gap: 32px; }
  select, input, button { font: inherit; padding: 4px 12px; }
  select { width: 100%; }
  ul { padding: 0; list-style: none; }
  li button { width: 100%; border: 0; background: none; text-align: left; cursor: pointer; }
  pre { overflow: auto; max-height: 50vh; padding: 12px; border: 1px solid gray; border-radius: 8px; }
  #messages p { white-space: pre-wrap; overflow-wrap: anywhere; }
  #messages .user { margin-left: 20%; padding: 8px 16px; border: 1px solid gray; border-radius: 12px; }
  form { display: flex; gap: 8px; }
  form input { flex: 1; min-width: 0; }
</style>
</head>
<body>
<h1>Web office</h1>
<p id="notice" role="status"></p>
<button id="pair" hidden>Connect to Zolt on this computer</button>
<div id="office" hidden>
  <aside>
    <label>Project <select id="projects"></select></label>
    <h2>Files</h2>
    <ul id="files"></ul>
  </aside>
  <main>
    <button id="new-chat">New chat</button>
    <pre id="file" hidden></pre>
    <div id="messages"></div>
    <p id="live"></p>
    <div id="cards"></div>
    <form>
      <input id="text" aria-label="Message" placeholder="Ask the agent" autocomplete="off">
      <button>Send</button>
      <button id="stop" type="button">Stop</button>
    </form>
  </main>
</div>
<script type="module">
  const app = 'http://127.0.0.1:' + (new URLSearchParams(location.search).get('port') ?? 4317);
  const RETRY_MS = 1000;
  const SILENT = 'Zolt does not answer. Is it running?';
  const find = (id) => document.getElementById(id);
  let token = localStorage.getItem('office-token');
  let projectId;

  const reach = (path, init) =>
    fetch(app + path, init).catch(() => {
      throw new Error(SILENT);
    });

  async function ask(path, body) {
    const response = await reach(path, {
      headers: { authorization: 'Bearer ' + token },
      ...(body && { method: 'POST', body: JSON.stringify(body) }),
    });
    const answer = await response.json();
    if (response.ok) return answer;
    if (response.status === 401) showPairing();
    throw new Error(answer.error);
  }

  /** Says in the page what went wrong. */
  const attempt = (act) => async (event) => {
    event?.preventDefault();
    find('notice').textContent = '';
    try {
      await act(event);
    } catch (error) {
      find('notice').textContent = error.message;
    }
  };

  function create(tag, text, onClick) {
    const element = document.createElement(tag);
    element.textContent = text;
    if (onClick) element.addEventListener('click', attempt(onClick));
    return element;
  }

  function showPairing() {
    token = null;
    localStorage.removeItem('office-token');
    find('pair').hidden = false;
    find('office').hidden = true;
  }

  async function pair() {
    find('notice').textContent = 'Please allow it in the window of Zolt.';
    const response = await reach('/pair', { method: 'POST' });
    const answer = await response.json();
    if (!response.ok) throw new Error(answer.error);
    token = answer.token;
    localStorage.setItem('office-token', token);
    find('notice').textContent = '';
    enter();
  }

  function enter() {
    find('pair').hidden = true;
    find('office').hidden = false;
    void follow();
  }

  async function showAll() {
    const [{ project }, projects] = await Promise.all([showConversation(), ask('/projects')]);
    projectId = project?.id;
    const options = projects.map(({ name, projectId: id }) => new Option(name, id ?? '', false, id === projectId));
    find('projects').replaceChildren(...(project ? [] : [new Option('No project')]), ...options);
    find('file').hidden = true;
    await showFolder('');
  }

  async function showConversation() {
    const snapshot = await ask('/history');
    const { messages = [], pendingApprovals = [] } = snapshot.history ?? {};
    const shown = messages.filter(({ text }) => text).map(({ role, text }) => {
      const message = create('p', text);
      message.className = role;
      return message;
    });
    find('messages').replaceChildren(...shown);
    find('cards').replaceChildren(...pendingApprovals.map(createCard));
    find('live').textContent = '';
    return snapshot;
  }

  function createCard({ toolUseId, toolName, input }) {
    const decide = (approved) => () => ask('/approve', { toolUseId, approved });
    const card = create('section', '');
    card.dataset.id = toolUseId;
    card.append(
      create('strong', toolName),
      create('pre', JSON.stringify(input, null, 2)),
      create('button', 'Allow', decide(true)),
      create('button', 'Deny', decide(false)),
    );
    return card;
  }

  function removeCard({ toolUseId }) {
    [...find('cards').children].find(({ dataset }) => dataset.id === toolUseId)?.remove();
  }

  async function showFolder(path) {
    const { entries } = await ask('/files?path=' + encodeURIComponent(path));
    const parent = path.split('/').slice(0, -1).join('/');
    const rows = entries.map(({ name, path, type }) =>
      type === 'dir'
        ? create('button', name + '/', () => showFolder(path))
        : create('button', name, () => showFile(path)),
    );
    if (path) rows.unshift(create('button', '..', () => showFolder(parent)));
    find('files').replaceChildren(...rows.map((row) => {
      const item = create('li', '');
      item.append(row);
      return item;
    }));
  }

  async function showFile(path) {
    const { content, image, tooLarge, binary } = await ask('/file?path=' + encodeURIComponent(path));
    const picture = image && Object.assign(new Image(), { src: image.dataUrl, alt: path });
    find('file').replaceChildren(picture ?? (tooLarge || binary ? 'This file cannot be shown.' : content));
    find('file').hidden = false;
  }

  /** Draws what happens as it happens, and comes back when the app was away. */
  async function follow() {
    const paired = token;
    while (token === paired) {
      await readEvents().catch(() => {
        find('notice').textContent = SILENT;
      });
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    }
  }

  async function readEvents() {
    const response = await fetch(app + '/events', { headers: { authorization: 'Bearer ' + token } });
    if (response.status === 401) return showPairing();
    await showAll(); // what happened while nobody listened
    find('notice').textContent = '';
    let rest = '';
    for await (const part of response.body.pipeThrough(new TextDecoderStream())) {
      const records = (rest + part).split('\\n\\n');
      rest = records.pop();
      for (const record of records) {
        if (record.startsWith('data: ')) await draw(JSON.parse(record.slice('data: '.length)));
      }
    }
  }

  async function draw(event) {
    switch (event.type) {
      case 'assistant_text_delta':
        find('live').textContent += event.text;
        return;
      case 'approval_request':
        removeCard(event); // the history may have known of it already
        find('cards').append(createCard(event));
        return;
      case 'approval_closed':
        removeCard(event);
        return;
      case 'local_server_error':
        find('notice').textContent = event.message;
        return;
      case 'turn_started':
        await showConversation();
        return;
      case 'turn_completed':
      case 'turn_failed':
        await showAll();
        return;
      case 'sync_status':
        if ((event.projectId ?? undefined) !== projectId) await showAll();
    }
  }

  find('pair').addEventListener('click', attempt(pair));
  find('new-chat').addEventListener('click', attempt(async () => {
    await ask('/conversations/new', {});
    await showAll();
  }));
  find('projects').addEventListener('change', attempt(async ({ target }) => {
    await ask('/projects/switch', { projectId: target.value });
    await showAll();
  }));
  find('stop').addEventListener('click', attempt(() => ask('/cancel', {})));
  document.querySelector('form').addEventListener('submit', attempt(async () => {
    await ask('/chat', { text: find('text').value });
    find('text').value = '';
  }));

  if (token) enter();
  else showPairing();
</script>
</body>
</html>
`;
