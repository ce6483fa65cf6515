/** Put in by the bundler; tests run the sources. */
declare const BUILD_ID: string;

/** The time of the build, as an ISO-8601 text. */
export const buildId = typeof BUILD_ID === 'undefined' ? 'from source' : BUILD_ID;
