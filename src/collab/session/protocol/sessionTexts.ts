/**
 * Turns the short codes that a server sends with a refusal or an ending into sentences for the
 * person. Servers may send codes that aren't listed, so both lookups fall back to a general
 * sentence and never show the code itself.
 */
const REFUSALS: ReadonlyMap<string, string> = new Map([
  ["not-in-session", "You are not in this session."],
  ["session-finished", "This session has finished."],
  ["no-permission", "You do not have permission to do that in this session."],
  ["not-owner", "Only the person who drew it can change that markup."],
  ["conflict", "Someone changed that markup first. Their version is shown."],
  ["deleted", "That markup was deleted by someone else."],
  ["exists", "A markup with that id already exists."],
  ["unknown-document", "That document is no longer in the session."],
  ["unknown-markup", "That markup is no longer in the session."],
  ["too-large", "That markup is too large to share."],
]);

/** Why the server refused a change. */
export function refusalText(reason: string): string {
  return REFUSALS.get(reason) ?? "The session did not take that change.";
}

const ENDINGS: ReadonlyMap<string, string> = new Map([
  ["finished", "The session has finished."],
  ["removed", "You were removed from the session."],
  ["denied", "The session owner did not let you in."],
]);

export function endingText(reason: string): string {
  // Maps have no inherited keys, so a reason such as "constructor" gets the general sentence too.
  return ENDINGS.get(reason) ?? "The session ended.";
}
