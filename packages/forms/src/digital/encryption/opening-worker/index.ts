/** Opening encrypted files for the page, which a big one would hold up for seconds. */
export { unlockWithId, unlockWithSeed } from "./unlockWithId";
export { unlockWithPassword } from "./unlockWithPassword";
