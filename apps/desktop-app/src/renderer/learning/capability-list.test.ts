import { expect, it } from 'vitest';
import { renderCapabilityList } from './capability-list';

it('lists capabilities with progress first, and again in the full list', () => {
  const state = { capabilityId: 'workflow.prompt', level: 1, xp: 40, xpToNext: 60 };
  const untouched = { capabilityId: 'workflow.context', level: 0, xp: 0, xpToNext: 100 };
  const titles = (markup: string) => [...markup.matchAll(/<h3[^>]*>([^<]*)/g)].map(([, title]) => title);
  const list = renderCapabilityList([untouched, state], 'en');
  const [top = '', ...rest] = list.split('</section>');
  expect([titles(top), top.match(/Lv\.\d/g)]).toEqual([["Skills you've built so far"], ['Lv.1']]);
  expect(rest.join('')).toContain('Lv.1');
  expect(titles(renderCapabilityList([untouched], 'en'))).not.toContain("Skills you've built so far");
});
