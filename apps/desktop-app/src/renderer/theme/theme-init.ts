import { readThemePref, showTheme } from './theme';

// Runs in the page's head, so that a light page is never painted dark first.
showTheme(readThemePref());
