import { expect, it } from 'vitest';
import { createTheme } from './theme';

it('follows the system’s theme unless the user has chosen another', () => {
  const light = { isDark: false, forcedColors: false, window: '#ffffffff', windowText: '#000000ff' };
  const theme = createTheme(() => true);
  const changes: boolean[] = [];
  const stop = theme.onChange(() => changes.push(theme.isDark));

  expect(theme.isDark).toBe(true);
  theme.follow(light);
  theme.follow({ ...light });
  theme.source = 'dark';
  theme.source = 'dark';
  theme.follow({ ...light, forcedColors: true, window: '#123456ff' });
  theme.source = 'system';
  stop();
  theme.source = 'light';

  expect(changes).toEqual([false, true, true, false]);
  expect([theme.forcedColors, theme.systemColor('window')]).toEqual([true, '#123456ff']);
});
