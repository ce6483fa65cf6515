import type { Mission } from '../form/mission';

/** Returns the ids of the file checks that fail for a project with these files. */
export function failingChecks({ checks }: Mission, files: Readonly<Record<string, string>>): string[] {
  return checks
    .filter((check) => {
      if (check.type !== 'artifact_exists' && check.type !== 'file_state') return false;
      const content = files[check.target];
      if (content === undefined) return true;
      return check.type === 'file_state' && !new RegExp(check.pattern, 'm').test(content);
    })
    .map(({ id }) => id);
}
