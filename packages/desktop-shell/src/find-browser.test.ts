import { expect, it } from 'vitest';
import { findBrowser } from './find-browser';

it.each<[string, NodeJS.Platform, Record<string, string>, string[], string | null]>([
  [
    'CHROME_PATH comes first',
    'linux',
    { CHROME_PATH: '/own', PATH: '/bin' },
    ['/own', '/bin/chromium'],
    '/own',
  ],
  [
    'none if CHROME_PATH does not exist',
    'linux',
    { CHROME_PATH: '/gone', PATH: '/bin' },
    ['/bin/chromium'],
    null,
  ],
  ['on the PATH', 'linux', { PATH: '/a:/b' }, ['/b/chromium', '/usr/bin/chromium'], '/b/chromium'],
  ['in a usual folder on Linux', 'linux', {}, ['/usr/bin/microsoft-edge'], '/usr/bin/microsoft-edge'],
  [
    'not the Chromium snap',
    'linux',
    { PATH: '/snap/bin' },
    ['/snap/bin/chromium', '/usr/bin/chromium-browser'],
    null,
  ],
  [
    'in a usual folder on macOS',
    'darwin',
    { HOME: '/Users/kim' },
    ['/Users/kim/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'],
    '/Users/kim/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  ],
  [
    'in a usual folder on Windows',
    'win32',
    { 'PROGRAMFILES(X86)': 'C:\\Program Files (x86)' },
    ['C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe'],
    'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
  ],
])('finds a browser: %s', (_name, platform, env, installed, found) => {
  expect(findBrowser(env, platform, (path) => installed.includes(path))).toBe(found);
});
