/** The app's environment for programs of a project: they get no token that signs in as the student. */
export function readProjectEnv(): NodeJS.ProcessEnv {
  const { ZOLT_TOKEN, ZOLT_OFFICE_TOKEN, ...env } = process.env;
  return env;
}
