import type { JsonSchema } from './schema-validator';

// Shorthands for writing the input schemas of tools.

type Properties = Record<string, JsonSchema>;

/** Refuses all other fields, so that the model is told about a misspelled one. */
export function objectOf(required: Properties, optional: Properties = {}): JsonSchema {
  return {
    type: 'object',
    properties: { ...required, ...optional },
    required: Object.keys(required),
    additionalProperties: false,
  };
}

export function text(description: string): JsonSchema {
  return { type: 'string', description };
}

export function filledText(description: string): JsonSchema {
  return { type: 'string', description, minLength: 1 };
}

export function oneOf(values: string[], description: string): JsonSchema {
  return { type: 'string', description, enum: values };
}

export function texts(description: string): JsonSchema {
  return { type: 'array', description, items: { type: 'string' } };
}

export function flag(description: string): JsonSchema {
  return { type: 'boolean', description };
}

export function integer(description: string, minimum: number, maximum?: number): JsonSchema {
  return { type: 'integer', description, minimum, ...(maximum !== undefined && { maximum }) };
}
