import { PassThrough } from 'node:stream';
import { expect, it } from 'vitest';
import { openDevToolsPipe } from './devtools-pipe';

it('resumes code that awaits a response before it reports later events', async () => {
  const input = new PassThrough();
  const order: string[] = [];
  const { send } = openDevToolsPipe(new PassThrough(), input, ({ method }) => order.push(method));
  const answered = send('Page.navigate').then(() => order.push('answer'));
  const messages = [{ method: 'first' }, { id: 1, result: {} }, { method: 'second' }, { method: 'third' }];
  input.write(messages.map((message) => `${JSON.stringify(message)}\0`).join(''));
  await answered;
  await expect.poll(() => order).toEqual(['first', 'answer', 'second', 'third']);
});
