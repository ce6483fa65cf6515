import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { errorMessageOf, isAbortError } from '@zolt/agent-protocol/errors';
import { formatSchemaErrors, validateAgainstSchema } from '@zolt/agent-protocol/tools/schema-validator';
import type { ToolOutcome } from '@zolt/runner-core/engine-types';
import { errorResult } from './results';
import type { CatalogToolHost, ToolRegistration } from './types';

/** The first registration of a name serves it; later ones are ignored. */
export function createToolHostCore(registrations: readonly ToolRegistration[]): CatalogToolHost {
  const served = new Map<string, ToolRegistration>();
  for (const registration of registrations) {
    const { name } = registration.definition;
    if (!served.has(name)) served.set(name, registration);
  }

  return {
    catalog: [...served.values()].map(({ definition }) => definition),
    async execute(request, signal) {
      const { name, input } = request;
      const registration = served.get(name);
      if (!registration) {
        const names = [...served.keys()].join(', ');
        return failure(`Tool '${name}' is not available in this build. Pick from: ${names}.`);
      }
      const errors = validateAgainstSchema(registration.definition.inputSchema, input);
      if (errors.length > 0) return failure(`Invalid input for ${name}: ${formatSchemaErrors(errors)}`);
      try {
        return outcomeOf(await registration.execute(request, signal));
      } catch (error) {
        const message = errorMessageOf(error);
        return failure(isAbortError(error) ? message : `Tool '${name}' crashed: ${message}`);
      }
    },
  };
}

function failure(message: string): ToolOutcome {
  return outcomeOf(errorResult(message));
}

function outcomeOf(content: ToolContentItem[]): ToolOutcome {
  return { content, failed: content.some(({ type }) => type === 'error') };
}
