import { isRecord } from '../records';

export type JsonSchemaType = 'object' | 'array' | 'string' | 'integer' | 'number' | 'boolean';

/**
 * One node of a tool's input schema. The schema of an MCP tool comes from outside and may break these types, so the
 * validator relies on none of them.
 */
export interface JsonSchema {
  readonly type?: JsonSchemaType;
  readonly description?: string;
  readonly properties?: Readonly<Record<string, JsonSchema>>;
  readonly required?: readonly string[];
  readonly additionalProperties?: boolean;
  readonly items?: JsonSchema;
  readonly minItems?: number;
  /** Only informs the model. The tool itself checks the count. */
  readonly maxItems?: number;
  /** In UTF-16 code units. */
  readonly minLength?: number;
  readonly enum?: readonly unknown[];
  readonly minimum?: number;
  readonly maximum?: number;
}

export interface SchemaError {
  /** Position in the input, such as "$.todos[0].status". "$" is the whole input. */
  path: string;
  message: string;
}

/** Returns the violations of the schema; none if the value is valid. */
export function validateAgainstSchema(schema: JsonSchema, value: unknown): SchemaError[] {
  return validateNode('$', schema as Keywords, value);
}

export function formatSchemaErrors(errors: readonly SchemaError[]): string {
  return errors.map(({ path, message }) => `${path}: ${message}`).join('; ');
}

type Keywords = Readonly<Record<string, unknown>>;

function validateNode(path: string, schema: Keywords, value: unknown): SchemaError[] {
  const { type } = schema;
  switch (type) {
    case 'object':
      return isRecord(value)
        ? validateObject(path, schema, value)
        : [{ path, message: 'expected an object' }];
    case 'array':
      return Array.isArray(value)
        ? validateArray(path, schema, value)
        : [{ path, message: 'expected an array' }];
    case 'string':
      return typeof value === 'string'
        ? validateString(path, schema, value)
        : [{ path, message: 'expected a string' }];
    case 'integer':
      return Number.isInteger(value)
        ? validateNumericBounds(path, schema, value as number)
        : [{ path, message: 'expected an integer' }];
    case 'number':
      return Number.isFinite(value)
        ? validateNumericBounds(path, schema, value as number)
        : [{ path, message: 'expected a number' }];
    case 'boolean':
      return typeof value === 'boolean' ? [] : [{ path, message: 'expected a boolean' }];
    default:
      return typeof type === 'string'
        ? [{ path, message: `validator does not support schema type "${type}"` }]
        : [];
  }
}

function validateObject(path: string, schema: Keywords, value: Record<string, unknown>): SchemaError[] {
  const required = Array.isArray(schema.required) ? schema.required : [];
  const missing = required
    .filter((key) => typeof key === 'string' && !Object.hasOwn(value, key))
    .map((key) => ({ path, message: `missing required field "${key}"` }));

  const properties = isRecord(schema.properties) ? schema.properties : {};
  const faulty = Object.keys(value).flatMap((key) => {
    const memberPath = `${path}.${key}`;
    // Checks own members only: "constructor" is inherited, not a declared field.
    const member = Object.hasOwn(properties, key) && properties[key];
    if (member) return validateNode(memberPath, member as Keywords, value[key]);
    return schema.additionalProperties === false
      ? [{ path: memberPath, message: `unknown field "${key}"` }]
      : [];
  });
  return [...missing, ...faulty];
}

function validateArray(path: string, schema: Keywords, value: unknown[]): SchemaError[] {
  const { minItems, items } = schema;
  const errors: SchemaError[] = [];
  if (typeof minItems === 'number' && value.length < minItems) {
    errors.push({ path, message: `expected at least ${minItems} item(s)` });
  }
  if (!items) return errors;
  return errors.concat(
    value.flatMap((element, index) => validateNode(`${path}[${index}]`, items as Keywords, element)),
  );
}

function validateString(path: string, schema: Keywords, value: string): SchemaError[] {
  const { minLength, enum: allowed } = schema;
  const errors: SchemaError[] = [];
  if (typeof minLength === 'number' && value.length < minLength) {
    errors.push({ path, message: `expected at least ${minLength} character(s)` });
  }
  if (Array.isArray(allowed) && !allowed.includes(value)) {
    errors.push({ path, message: `expected one of ${formatEnum(allowed)}` });
  }
  return errors;
}

function validateNumericBounds(path: string, schema: Keywords, value: number): SchemaError[] {
  const { minimum, maximum } = schema;
  const errors: SchemaError[] = [];
  if (typeof minimum === 'number' && value < minimum) {
    errors.push({ path, message: `expected >= ${minimum}` });
  }
  if (typeof maximum === 'number' && value > maximum) {
    errors.push({ path, message: `expected <= ${maximum}` });
  }
  return errors;
}

function formatEnum(allowed: readonly unknown[]): string {
  return allowed
    .map((entry) => (typeof entry === 'string' ? `"${entry}"` : JSON.stringify(entry)))
    .join(', ');
}
