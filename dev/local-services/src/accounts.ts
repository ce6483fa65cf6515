import { randomUUID } from 'node:crypto';
import type { Memory } from './memory';

export interface Account {
  id: string;
  name: string;
  email: string;
  role: string;
  /** One token for each sign-in. */
  tokens: string[];
  /** How many model tokens the account has used, input and output together. */
  usedTokens: number;
}

export interface Accounts {
  /** The first account, which the app signs in to by default. */
  readonly newcomer: Account;
  readonly all: readonly Account[];
  byToken(token: string): Account | undefined;
  add(name: string): Account;
  /** Adds a token to the account and returns it. */
  signIn(account: Account): string;
  countTokens(account: Account, tokens: number): void;
}

export function createAccounts(memory: Memory): Accounts {
  const { value: accounts, changed } = memory.record<Account[]>('accounts', () => [newAccount('Sam')]);
  changed();
  return {
    newcomer: accounts[0] as Account,
    all: accounts,
    byToken: (token) => accounts.find(({ tokens }) => tokens.includes(token)),
    add(name) {
      const account = newAccount(name);
      accounts.push(account);
      changed();
      return account;
    },
    signIn(account) {
      const token = newToken();
      account.tokens.push(token);
      changed();
      return token;
    },
    countTokens(account, tokens) {
      account.usedTokens += tokens;
      changed();
    },
  };
}

function newAccount(name: string): Account {
  const id = `local-${name.toLowerCase().replaceAll(' ', '-')}`;
  return { id, name, email: `${id}@example.org`, role: 'student', tokens: [newToken()], usedTokens: 0 };
}

function newToken(): string {
  return `local_${randomUUID()}`;
}
