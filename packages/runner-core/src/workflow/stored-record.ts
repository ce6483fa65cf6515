import { isRecord } from '@zolt/agent-protocol/records';

/** Returns the value if it is valid, or else undefined. */
export type Reader<T> = (value: unknown) => T | undefined;

/** A reader for every member of a record. The result has its members in this order. */
export type RecordShape<T> = {
  [Name in keyof T]-?: object extends Pick<T, Name>
    ? { optional: Reader<Exclude<T[Name], undefined>> }
    : Reader<T[Name]>;
};

export const readText: Reader<string> = (value) => (typeof value === 'string' ? value : undefined);

export const readNonEmptyText: Reader<string> = (value) => readText(value) || undefined;

export const readFlag: Reader<boolean> = (value) => (typeof value === 'boolean' ? value : undefined);

/** Returns a valid time as text. Converts only `Date` objects. */
export const readTime: Reader<string> = (value) => {
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? undefined : value.toISOString();
  return typeof value === 'string' && !Number.isNaN(Date.parse(value)) ? value : undefined;
};

export function readWholeNumber(minimum: number): Reader<number> {
  return (value) => (Number.isInteger(value) && (value as number) >= minimum ? (value as number) : undefined);
}

export function readOneOf<T extends string>(...allowed: T[]): Reader<T> {
  return (value) => allowed.find((candidate) => candidate === value);
}

/** Drops invalid entries. */
export function readList<T>(readEntry: Reader<T>): Reader<T[]> {
  return (value) =>
    Array.isArray(value) ? value.map(readEntry).filter((entry) => entry !== undefined) : undefined;
}

/** Returns undefined if any entry is invalid. */
export function readWholeList<T>(readEntry: Reader<T>): Reader<T[]> {
  return (value) => {
    const entries = readList(readEntry)(value);
    return Array.isArray(value) && entries?.length === value.length ? entries : undefined;
  };
}

export function readNonEmpty<T>(readEntries: Reader<T[]>): Reader<T[]> {
  return (value) => {
    const entries = readEntries(value);
    return entries?.length ? entries : undefined;
  };
}

/**
 * Reads only the members in `shape`. An invalid optional member is left out; an invalid required one makes the whole
 * record invalid.
 */
export function readRecord<T>(shape: RecordShape<T>): Reader<T> {
  const rules = Object.entries<Reader<unknown> | { optional: Reader<unknown> }>(shape);
  return (value) => {
    if (!isRecord(value)) return undefined;
    const record: Record<string, unknown> = {};
    for (const [name, rule] of rules) {
      const isRequired = typeof rule === 'function';
      const member = (isRequired ? rule : rule.optional)(value[name]);
      if (member !== undefined) record[name] = member;
      else if (isRequired) return undefined;
    }
    return record as T;
  };
}
