import { expect, it } from 'vitest';
import { findBrowser } from './find-browser';

it.each<[string, NodeJS.Platform, Record<string, string>, string[], string | null]>([
  ['CHROME_PATH first', 'linux', { CHROME_PATH: '/own', PATH: '/bin' }, ['/own', '/bin/chromium'], '/own'],
  ['no other one than CHROME_PATH', 'linux', { CHROME_PATH: '/gone', PATH: '/bin' }, ['/bin/chromium'], null],
  ['the PATH', 'linux', { PATH: '/a:/b' }, ['/b/chromium', '/usr/bin/chromium'], '/b/chromium'],
  ['the usual place on Linux', 'linux', {}, ['/usr/bin/microsoft-edge'], '/usr/bin/microsoft-edge'],
  ['no snap', 'linux', { PATH: '/snap/bin' }, ['/snap/bin/chromium', '/usr/bin/chromium-browser'], null],
  [
    'the usual place on macOS',
    'darwin',
    { HOME: '/Users/kim' },
    ['/Users/kim/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'],
    '/Users/kim/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  ],
  [
    'the usual place on Windows',
    'win32',
    { 'PROGRAMFILES(X86)': 'C:\\Program Files (x86)' },
    ['C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe'],
    'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
  ],
])('finds a browser: %s', (_name, platform, env, installed, found) => {
  expect(findBrowser(env, platform, (path) => installed.includes(path))).toBe(found);
});
