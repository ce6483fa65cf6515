import { expect, it } from 'vitest';
import { paneStageLayout } from './pane-stage';
import { clampPreviewFrac, workbenchPanes } from './workbench-layout';

it.each([
  [0.72, 1000, 0.575],
  [0.5, 1000, 0.5],
  [0.28, 860, 0.3256],
  [0.9, 0, 0.72],
  [0.1, 5000, 0.28],
  [Number.NaN, 2000, 0.5],
  [0.5, 400, 0],
])('a wanted share of %d in a workbench of %i px gives the pane a share of %d', (wish, width, share) => {
  expect(clampPreviewFrac(wish, width)).toBeCloseTo(share, 4);
});

it.each([
  [859, 'instead', { single: true, showChat: false, showPane: true, showSplitter: false }],
  [859, 'beside', { single: true, showChat: true, showPane: false, showSplitter: false }],
  [860, 'beside', { single: false, showChat: true, showPane: true, paneFlex: '0 0 57.500%' }],
  [860, 'instead', { single: false, showChat: true, showPane: false, showSplitter: false }],
  [0, 'beside', { single: false, showSplitter: true }],
])('shows the columns that fit into %i px, with the pane wanted "%s"', (width, wish, expected) => {
  const panes = workbenchPanes(width, { beside: wish === 'beside', instead: wish === 'instead' }, 0.575);
  expect(panes).toMatchObject(expected);
});

it.each([
  [699, 'files', { drawerOpen: true, drawerOverlays: true, stageVisible: false }],
  [700, 'notes', { drawerOpen: true, drawerOverlays: false, stageVisible: true }],
  [300, 'lesson', { drawerOpen: false, drawerOverlays: false, stageVisible: true }],
] as const)('a pane of %i px on the tab "%s"', (width, tab, expected) => {
  expect(paneStageLayout(width, tab)).toEqual(expected);
});
