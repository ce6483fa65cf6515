import { isRecord } from '@zolt/agent-protocol/records';

/** Answers the value when it is sound, or nothing when it cannot be used. */
export type Reader<T> = (value: unknown) => T | undefined;

/** Names a rule for every member of a record, in the order in which they are to stand. */
export type RecordShape<T> = {
  [Name in keyof T]-?: object extends Pick<T, Name>
    ? { optional: Reader<Exclude<T[Name], undefined>> }
    : Reader<T[Name]>;
};

export const readText: Reader<string> = (value) => (typeof value === 'string' ? value : undefined);

export const readNonEmptyText: Reader<string> = (value) => readText(value) || undefined;

export const readFlag: Reader<boolean> = (value) => (typeof value === 'boolean' ? value : undefined);

/** A text that names a time stays exactly as it is. */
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

/** Drops the entries that cannot be used. */
export function readList<T>(readEntry: Reader<T>): Reader<T[]> {
  return (value) =>
    Array.isArray(value) ? value.map(readEntry).filter((entry) => entry !== undefined) : undefined;
}

/** One entry that cannot be used spoils the list. */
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

/** Reads exactly the named members. An optional one that cannot be used is left out; a required one is missed. */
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
