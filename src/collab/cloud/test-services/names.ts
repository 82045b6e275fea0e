/** The building site that the test services tell of. */
export const SITE_NAME = "Harrow Lane School";
