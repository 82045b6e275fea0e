/**
 * The one form in which the application says no. What gives a result answers `{ ok: true, ... }` or a refusal; what only
 * checks answers a refusal or null.
 */
export interface Refusal {
  readonly ok: false;
  /** For the user: a sentence, or a phrase where a list of reasons shows it. */
  readonly reason: string;
}

export function refuse(reason: string): Refusal {
  return { ok: false, reason };
}
