const onLinux = [
  '~/.config/google-chrome',
  '~/.config/google-chrome-beta',
  '~/.config/google-chrome-unstable',
  '~/.config/chromium',
  '~/.config/microsoft-edge',
  '~/.config/microsoft-edge-beta',
  '~/.config/microsoft-edge-dev',
  '~/.config/BraveSoftware',
  '~/.config/mozilla',
  '~/.mozilla',
];
const asSnap = ['brave', 'chromium', 'firefox'].map((name) => `~/snap/${name}`);
const asFlatpak = [
  'com.brave.Browser',
  'com.google.Chrome',
  'com.google.ChromeDev',
  'com.microsoft.Edge',
  'org.chromium.Chromium',
  'org.mozilla.firefox',
].map((name) => `~/.var/app/${name}`);
const onMac = [
  '~/Library/Application Support/Google',
  '~/Library/Application Support/Chromium',
  '~/Library/Application Support/Microsoft Edge',
  '~/Library/Application Support/BraveSoftware',
  '~/Library/Application Support/Firefox',
  '~/Library/Safari',
  '~/Library/Cookies',
  '~/Library/Containers/com.apple.Safari',
];

/** Where browsers keep cookies and passwords: whoever reads them is signed in as the student. */
export const BROWSER_PROFILES: readonly string[] = [...onLinux, ...asSnap, ...asFlatpak, ...onMac];
