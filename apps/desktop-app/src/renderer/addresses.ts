/** Put in by the bundler where the environment names them; tests run the sources. */
declare const ADDRESSES: { webUrl?: string; appsHost?: string };

const given = typeof ADDRESSES === 'undefined' ? {} : ADDRESSES;

/** Where a person looks after their account on the web platform. */
export const PORTAL_URL = `${given.webUrl || 'https://qarn.invalid'}/portal`;

/** Published sites most likely live here; the address of each is known once it is online. */
export const APPS_HOST = given.appsHost || 'apps.qarn.invalid';
