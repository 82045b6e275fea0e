/** What writes files. It is fetched after the first picture, long before a save needs it. */
const claims = () => import("./claims");
/**
 * Repeated imports of a loaded module give the same instance, so the wrappers below needn't keep
 * it.
 */
const appending = () => import("./appending");
const wholeFiles = () => import("./wholeFiles");
const revisions = () => import("@quorvel/forms/digital/verification/seals-and-findings/writeAsRevision");

/**
 * Types derived from the loaders vanish at run time, so they add no static import that would load
 * the writers early.
 */
type Claims = Awaited<ReturnType<typeof claims>>;
type Appending = Awaited<ReturnType<typeof appending>>;
type WholeFiles = Awaited<ReturnType<typeof wholeFiles>>;

export const appendPlan: Appending["appendPlan"] = async (...given) => (await appending()).appendPlan(...given);
export const rangedParts: Appending["rangedParts"] = async (...given) => (await appending()).rangedParts(...given);
export const rangedUpdate: Appending["rangedUpdate"] = async (...given) => (await appending()).rangedUpdate(...given);
export const bytesOf: WholeFiles["bytesOf"] = async (...given) => (await wholeFiles()).bytesOf(...given);
export const plainFile: WholeFiles["plainFile"] = async (...given) => (await wholeFiles()).plainFile(...given);
export const saveParts: WholeFiles["saveParts"] = async (...given) => (await wholeFiles()).saveParts(...given);
export const saveReport: WholeFiles["saveReport"] = async (...given) => (await wholeFiles()).saveReport(...given);
export const fileWithTrueClaims: Claims["fileWithTrueClaims"] = async (...given) =>
  (await claims()).fileWithTrueClaims(...given);

export async function fetchWriters(): Promise<void> {
  // Fills the module cache; the results aren't kept. `claims` needs no entry, since `wholeFiles`
  // imports it statically. If one load fails, this rejects, but the wrappers still do their own
  // import when called.
  await Promise.all([appending(), wholeFiles(), revisions()]);
}
