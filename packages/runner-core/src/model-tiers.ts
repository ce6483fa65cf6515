export interface TierConfig {
  /** The model of every conversation turn. */
  frontier: string;
  /** The model for read-only exploration. Defaults to the frontier model. */
  cheap?: string;
}

export type ModelTier = 'frontier' | 'cheap';

export type SubAgentKind = 'explore' | 'general';

export interface SubAgentRouting {
  model: string;
  /** Defaults to the provider's own setting. */
  reasoningEffort?: string;
  /** Tried once when a run on `model` fails. */
  fallbackModel?: string;
}

export const DEFAULT_FRONTIER_MODEL = 'gpt-5.6-luna';
export const DEFAULT_CHEAP_MODEL = 'gpt-5.6-luna';

/** Values of `ZOLT_MODEL_CHEAP` that disable the cheap tier, in any letter case. */
export const CHEAP_DISABLE_VALUES: ReadonlySet<string> = new Set([
  'off',
  'none',
  'false',
  'no',
  'frontier',
  'disabled',
]);

export function tierConfigFromEnv(env: Readonly<Record<string, string | undefined>>): TierConfig {
  const frontier = env.ZOLT_MODEL_FRONTIER?.trim() || env.ZOLT_MODEL?.trim() || DEFAULT_FRONTIER_MODEL;
  const cheap = env.ZOLT_MODEL_CHEAP?.trim() || DEFAULT_CHEAP_MODEL;
  return CHEAP_DISABLE_VALUES.has(cheap.toLowerCase()) ? { frontier } : { frontier, cheap };
}

export function resolveTier(tier: ModelTier, config: TierConfig): string {
  return (tier === 'cheap' && config.cheap?.trim()) || config.frontier;
}

/**
 * Only explorers use the cheap model, because exploring is easily repeated. Work that changes the project always gets
 * the frontier model.
 */
export function routeSubAgent(
  kind: SubAgentKind,
  config: TierConfig,
  frontierModel: string,
): SubAgentRouting {
  if (kind !== 'explore') return { model: frontierModel };
  const model = resolveTier('cheap', config);
  return {
    model,
    reasoningEffort: 'low',
    ...(model !== frontierModel && { fallbackModel: frontierModel }),
  };
}
