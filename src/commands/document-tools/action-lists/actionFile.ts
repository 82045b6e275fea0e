/*
 * Writes custom tools out as JSON text and merges such a text into a list that the caller passes
 * in. An import goes from the length check through parsing and the envelope to checkAction for
 * each entry, and the first fault ends it with a message. The merge works on a copy, so the
 * caller's list stays as it was, and storing the result is left to the caller.
 */
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { ACTION_LIMITS, type BatchAction, checkAction, newActionId } from "./checkAction";

const FORMAT = "quorvel-batch-actions";
export const ACTIONS_TOO_LARGE = "That file is too large to be an action list";
const TOO_MANY = `At most ${ACTION_LIMITS.actions} actions`;

export function exportActionList(actions: readonly BatchAction[]): string {
  return JSON.stringify({ format: FORMAT, version: 1, actions }, null, 2);
}

export type ImportedActions =
  { readonly actions: readonly BatchAction[]; readonly added: number } | { readonly message: string };

/** Puts the actions of a file into a list. One with the very name of another takes its place. All of them, or none. */
export function importActionList(text: string, current: readonly BatchAction[]): ImportedActions {
  if (text.length > ACTION_LIMITS.importBytes) return { message: ACTIONS_TOO_LARGE };
  const file = parseJson(text);
  if (file === null) return { message: "That file is not valid JSON" };
  if (!isPlainObject(file) || file.format !== FORMAT || !Array.isArray(file.actions)) {
    return { message: "That file is not a Quorvel action list" };
  }
  if (file.actions.length > ACTION_LIMITS.actions) return { message: TOO_MANY };
  const actions = [...current];
  for (const given of file.actions as readonly unknown[]) {
    const checked = checkAction(given);
    if ("message" in checked) return checked;
    const action = checked.value;
    // Case counts here: "plans" doesn't match "Plans" and is added beside it.
    const place = actions.findIndex(({ name }) => name === action.name);
    // The replaced tool keeps its place and its id, so that what refers to it by id still finds
    // it.
    if (place >= 0) actions[place] = { ...action, id: actions[place].id };
    else if (actions.length >= ACTION_LIMITS.actions) return { message: TOO_MANY };
    else actions.push({ ...action, id: newActionId() });
  }
  // Replacements count too: two entries of which one replaces give 2, though the list grows by
  // one.
  return { actions, added: file.actions.length };
}
