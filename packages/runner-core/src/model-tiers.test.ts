/*
 * Runs environment settings through the whole path to a sub-agent's model: the variables become a
 * config, the config yields the frontier model, and both decide the routing. Each row gives the
 * expected frontier model and explorer routing.
 */
import { expect, test } from 'vitest';
import { resolveTier, routeSubAgent, tierConfigFromEnv } from './model-tiers';

/**
 * Written out instead of imported, so a change to either default model shows up here.
 */
const DEFAULT_MODEL = 'gpt-5.6-luna';

test.each([
  {
    name: 'nothing set',
    env: {},
    frontier: DEFAULT_MODEL,
    explore: { model: DEFAULT_MODEL, reasoningEffort: 'low' },
  },
  {
    name: 'a blank frontier variable and a general one',
    env: { ZOLT_MODEL_FRONTIER: '  ', ZOLT_MODEL: ' big ' },
    frontier: 'big',
    explore: { model: DEFAULT_MODEL, reasoningEffort: 'low', fallbackModel: 'big' },
  },
  {
    name: 'the cheap tier switched off',
    env: { ZOLT_MODEL_FRONTIER: 'big', ZOLT_MODEL: 'other', ZOLT_MODEL_CHEAP: ' Disabled ' },
    frontier: 'big',
    explore: { model: 'big', reasoningEffort: 'low' },
  },
  {
    name: 'a blank cheap variable, which keeps the default model',
    env: { ZOLT_MODEL: 'big', ZOLT_MODEL_CHEAP: ' ' },
    frontier: 'big',
    explore: { model: DEFAULT_MODEL, reasoningEffort: 'low', fallbackModel: 'big' },
  },
  {
    name: 'a cheap model of its own',
    env: { ZOLT_MODEL: 'big', ZOLT_MODEL_CHEAP: ' small ' },
    frontier: 'big',
    explore: { model: 'small', reasoningEffort: 'low', fallbackModel: 'big' },
  },
])('routes sub-agents with $name', ({ env, frontier, explore }) => {
  const config = tierConfigFromEnv(env);
  const frontierModel = resolveTier('frontier', config);
  expect(frontierModel).toBe(frontier);
  // A fallback is expected only if the two models differ. With ` Disabled `, trimming and
  // lower-casing switch the cheap tier off, explorers get `big` too, and no fallback remains.
  expect(routeSubAgent('explore', config, frontierModel)).toEqual(explore);
  expect(routeSubAgent('general', config, frontierModel)).toEqual({ model: frontier });
});
