import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { failureOf } from '@zolt/agent-protocol/failures';
import type { NetworkFault } from '@zolt/local-services/http';
import { expect, it, onTestFinished } from 'vitest';
import { type Computer, startSharedProject } from './testing/shared-project';

const STEPS = 60;
const PATHS = ['notes.txt', 'cat.png', 'art/cat.png', 'scores.db', 'new.txt', 'new.png'];

const ACTIONS = [
  ...Array<'edit'>(8).fill('edit'),
  ...(['push', 'push', 'push', 'pull', 'turn', 'restore'] as const),
];

interface Person {
  name: string;
  computer: Computer;
}

/** Every content is unique, but all contents of one file have the same size. */
type Content = string;

/** Set the environment variable to a few hundred to search for bugs. */
const SEEDS = Number(process.env.SEEDS ?? 3);

it.each(Array.from({ length: SEEDS }, (_, index) => index + 1))(
  'two computers with a bad connection lose no work (seed %i)',
  async (seed) => {
    const random = createRandom(seed);
    const cloud = await startSharedProject();
    onTestFinished(() => cloud.close());
    const written = new Set<Content>();
    /** Content that may be lost, because a person replaced or deleted it, or decided against it. */
    const givenUp = new Set<Content>();
    /** Paths where the other computer may bring back old content. */
    const deletedPaths = new Set<string>();
    /** Content that a restore may have replaced. If so, a version must still contain it. */
    const restoredOver = new Set<Content | undefined>();
    const log: string[] = [];

    const openComputer = async (name: string) => {
      const computer: Computer = await cloud.openComputer(({ relPath, local, remote }) => {
        const isLocalKept = random() < 0.5;
        const mine = readContent(computer, relPath);
        const theirs = remote.content ?? decode(cloud.files()[remote.path]);
        log.push(`${name} is asked: ${mine} or ${theirs}? ${isLocalKept ? 'mine' : 'theirs'}`);
        const isOwnWork = local && theirs?.startsWith(name) && !deletedPaths.has(relPath);
        expect(isOwnWork, 'asked about its own work').toBeFalsy();
        givenUp.add((isLocalKept ? theirs : mine) ?? '');
        return isLocalKept ? 'keep_local' : 'keep_remote';
      });
      return { name, computer };
    };
    const computers = [await openComputer('home'), await openComputer('school')];

    const edit = ({ name, computer }: Person) => {
      const path = pick(PATHS);
      const old = readContent(computer, path);
      if (old) givenUp.add(old);
      if (old && random() < 0.2) {
        log.push(`${name} deletes ${path} (${old})`);
        deletedPaths.add(path);
        rmSync(join(computer.folder, path));
        return;
      }
      const content = `${name} ${written.size}`.padEnd(12);
      log.push(`${name} writes ${path}: ${content}`);
      written.add(content);
      computer.write({ [path]: path.endsWith('.txt') ? content : `\0${content}` });
    };
    const operations = {
      push: ({ computer }: Person) => computer.push(),
      pull(who: Person) {
        giveUpForPull(who);
        return who.computer.pull();
      },
      turn: ({ computer }: Person) => computer.snapshot(),
      async restore({ computer }: Person) {
        for (const path of PATHS) {
          deletedPaths.add(path);
          restoredOver.add(readContent(computer, path)).add(decode(cloud.files()[path]));
        }
        const version = pick(cloud.versions());
        const kept = { source: 'pre_ai_turn_guard', turnId: 'restore' } as const;
        const writtenBefore = written.size;
        try {
          if (version) await computer.engine.restoreVersion(cloud.project.id, version.id, { kept });
        } finally {
          for (const content of [...written].slice(writtenBefore)) restoredOver.add(content);
        }
      },
    };
    const giveUpForPull = ({ computer }: Person) => {
      const inCloud = cloud.files();
      for (const path of PATHS) {
        const old = readContent(computer, path);
        if (old && inCloud[path] !== undefined && old !== decode(inCloud[path])) givenUp.add(old);
      }
    };

    try {
      for (let step = 0; step < STEPS * computers.length; step++) {
        const who = pick(computers);
        cloud.services.disturb(() => {
          if (random() < 0.1) edit(who);
          if (random() < 0.9) return undefined;
          log.push('a request breaks off');
          return pick<NetworkFault>(['lost', 'unanswered', { filtered: 200 }]);
        });
        const action = pick(ACTIONS);
        if (action === 'edit') edit(who);
        else {
          log.push(`${who.name}: ${action}`);
          await operations[action](who).catch((error) =>
            expect(failureOf(error)?.code).toMatch(/^(unreachable|serviceTrouble|fileNotGiven)$/),
          );
        }
      }
      cloud.services.disturb(() => undefined);
      for (const { computer } of [...computers, ...computers]) await computer.push();
      const left = new Set(Object.values(cloud.files()).map(decode));
      const kept = new Set(cloud.versions().flatMap(({ files }) => Object.values(files).map(decode)));
      const isLeft = (content: Content) =>
        left.has(content) || (restoredOver.has(content) && kept.has(content));
      const lost = [...written].filter((content) => !givenUp.has(content) && !isLeft(content));
      expect(lost).toEqual([]);
      for (const who of computers) {
        await who.computer.pull();
        expect(who.computer.files()).toMatchObject(cloud.files());
      }
    } catch (error) {
      console.log(log.join('\n'));
      throw error;
    }

    function pick<T>(items: readonly T[]): T {
      return items[Math.floor(random() * items.length)] as T;
    }
  },
);

function readContent({ folder }: Computer, path: string): Content | undefined {
  const place = join(folder, path);
  return existsSync(place) ? decode(readFileSync(place, 'utf8')) : undefined;
}

/** Reads the content from a text, or from bytes in base64. */
function decode(text: string | undefined): Content | undefined {
  if (text === undefined || / /.test(text)) return text?.replace('\0', '');
  return Buffer.from(text, 'base64').toString().replace('\0', '');
}

function createRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 48271) % 2147483647;
    return state / 2147483647;
  };
}
