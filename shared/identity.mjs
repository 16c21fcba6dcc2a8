// By these names installed programs, their systems and what people have stored know this product, whatever it is called.
// Whoever renames it leaves them as they are, or people lose their settings and never get an update again:
// docs/packing.md says how.

/** Holds what people have stored, in the system's folder for such. */
export const DATA_FOLDER = 'Tessel';

/** Begins the name of most that is stored there, and names folders that lie elsewhere. */
export const STORAGE_NAME = 'tessel';

/** By it the system knows the application, and its credential store what was accepted last. */
export const APP_USER_MODEL_ID = 'example.tessel.desktop';

/** Precedes every digest that the maker signs, so that a signature serves for nothing else. */
export const SIGNING_DOMAIN_PREFIX = 'tessel-desktop-release-metadata-v1\n';

/** Says in a data folder that it has accepted a catalog before. */
export const TRUST_MARKER = 'TESSEL-DESKTOP-RELEASE-TRUST-v1\n';

/**
 * With this an update asks a new version whether it starts on this computer. It ends with 0 once its window would be
 * there, else its last line says what is missing. Each later version has to answer the same question.
 */
export const TRIAL_ARGUMENT = '--tessel-trial';

/** The host of every page. Browsers give sound devices other ids under another one, and nobody's choice is found. */
export const PAGE_HOST = 'app.tessel.localhost';
