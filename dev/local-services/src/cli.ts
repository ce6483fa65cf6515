/*
 * Starts the local services, then prints a command whose environment variables carry their
 * addresses and a token, so that the app connects to them.
 */
import { join } from 'node:path';
import { startLocalServices } from './local-services';

const services = await startLocalServices({
  isAtReadingSpeed: true,
  firstProject: 'My first project',
  skillsDir: join(import.meta.dirname, '../app/skills'),
});

console.log(`The stand-in services are running. To use them, start the app with:

  ZOLT_CLOUD_URL=${services.cloudUrl} ZOLT_WEB_URL=${services.webUrl} ZOLT_SIGN_IN_URL=${services.signInUrl} \\
    ZOLT_TOKEN=${services.token} npm start

Press Ctrl+C to end them.`);
