import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { errorMessageOf, isAbortError } from '@zolt/agent-protocol/errors';
import { formatSchemaErrors, validateAgainstSchema } from '@zolt/agent-protocol/tools/schema-validator';
import type { ToolCallRequest, ToolOutcome } from '@zolt/runner-core/engine-types';
import { errorResult } from './results';
import type { CatalogToolHost, ToolRegistration } from './types';

/** If several tools have the same name, only the first one is used. */
export function createToolHostCore(registrations: readonly ToolRegistration[]): CatalogToolHost {
  const served = new Map<string, ToolRegistration>();
  for (const registration of registrations) {
    const { name } = registration.definition;
    if (!served.has(name)) served.set(name, registration);
  }

  /** Returns the tool that the model called, or an error message if the call must not run. */
  async function find({ name, input }: ToolCallRequest): Promise<ToolRegistration | string> {
    const registration = served.get(name);
    if (!registration) {
      const names = [...served.keys()].join(', ');
      return `Tool '${name}' is not available in this build. Pick from: ${names}.`;
    }
    const errors = validateAgainstSchema(registration.definition.inputSchema, input);
    if (errors.length > 0) return `Invalid input for ${name}: ${formatSchemaErrors(errors)}`;
    return (await registration.refuse?.(input)) ?? registration;
  }

  return {
    catalog: [...served.values()].map(({ definition }) => definition),
    async refuse(request) {
      const found = await find(request);
      return typeof found === 'string' ? failure(found) : undefined;
    },
    async execute(request, signal) {
      const found = await find(request);
      if (typeof found === 'string') return failure(found);
      try {
        return outcomeOf(await found.execute(request, signal));
      } catch (error) {
        const message = errorMessageOf(error);
        return failure(isAbortError(error) ? message : `Tool '${request.name}' crashed: ${message}`);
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
