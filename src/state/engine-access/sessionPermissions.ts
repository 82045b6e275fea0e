import type { Drawing } from "../drawing/drawing";
import { frontDrawing, onFrontChange } from "../drawing/front";
import { Store } from "../store";

/** What the owner of a live session allows with the session's drawing. */
export interface SessionPermissions {
  readonly saveCopy: boolean;
  readonly print: boolean;
  readonly markupAlert: boolean;
  /** They may change everybody's markups. */
  readonly fullControl?: boolean;
}

export type SessionAction = Exclude<keyof SessionPermissions, "fullControl">;

export const SESSION_REFUSALS: Readonly<Record<SessionAction, string>> = {
  saveCopy: "The session owner has not allowed you to save copies.",
  print: "The session owner has not allowed you to print.",
  markupAlert: "",
};

/** A drawing keeps them after the person left its session, until the session's own code takes them away. */
const permissionsOf = new WeakMap<Drawing, SessionPermissions>();

/** Those of the drawing in front, for the views. */
export const sessionPermissions = new Store<{ readonly inFront: SessionPermissions | null }>({ inFront: null });

let showNotice: ((text: string) => void) | null = null;

/** Null lets everything be done with the drawing again. */
export function setSessionPermissions(drawing: Drawing, permissions: SessionPermissions | null): void {
  if (permissions) permissionsOf.set(drawing, permissions);
  else permissionsOf.delete(drawing);
  follow(frontDrawing());
}

function follow(drawing: Drawing | null): void {
  const inFront = (drawing && permissionsOf.get(drawing)) ?? null;
  if (!samePermissions(inFront, sessionPermissions.get().inFront)) sessionPermissions.set({ inFront });
}

function samePermissions(a: SessionPermissions | null, b: SessionPermissions | null): boolean {
  if (!a || !b) return a === b;
  const areSameActions = a.saveCopy === b.saveCopy && a.print === b.print && a.markupAlert === b.markupAlert;
  return areSameActions && a.fullControl === b.fullControl;
}

onFrontChange(({ drawing }) => follow(drawing));

/** Outside a session everything is allowed. */
export function sessionAllows(action: SessionAction, drawing = frontDrawing()): boolean {
  return (drawing && permissionsOf.get(drawing)?.[action]) ?? true;
}

export function mayChangeAll(drawing: Drawing): boolean {
  return permissionsOf.get(drawing)?.fullControl ?? false;
}

/** True when the session's owner forbids it, which the person is told. */
export function sessionRefuses(action: SessionAction, drawing = frontDrawing()): boolean {
  if (sessionAllows(action, drawing)) return false;
  if (SESSION_REFUSALS[action]) showNotice?.(SESSION_REFUSALS[action]);
  return true;
}

export function setSessionNotice(show: (text: string) => void): void {
  showNotice = show;
}

/** Downloads of these types are copies of the drawing, which `saveCopy` governs. */
export function isGuardedDownload(mimeType: string): boolean {
  return /pdf|xfdf|markups\+xml|octet-stream|zip/i.test(mimeType);
}
