import { keptSetting } from "@app/model/keptSetting";
import type { Claim } from "../shared-markups/ChangeRequests";

/** The oldest are forgotten: their people are asked about once more. */
const MOST = 500;

/** For each person that the owner of a session took for an author: both, and the session, as one text. */
const kept = keptSetting<readonly string[]>("quorvel-session.authors", (stored) =>
  Array.isArray(stored) ? stored.filter((entry) => typeof entry === "string") : [],
);

let known = kept.get();
kept.onSetElsewhere((texts) => {
  known = texts;
});

const textOf = (session: string, { person, author }: Claim) => JSON.stringify([session, person, author]);

export function isKnownAuthor(session: string, claim: Claim): boolean {
  return known.includes(textOf(session, claim));
}

export function keepAuthor(session: string, claim: Claim): void {
  known = [...known, textOf(session, claim)].slice(-MOST);
  kept.set(known);
}
