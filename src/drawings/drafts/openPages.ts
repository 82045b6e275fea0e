import { takeLock } from "@app/state/browserLocks";
import { newId } from "@quorvel/annotations/model/markupRecord";

const LOCKS = { page: "quorvel-page ", draftKey: "quorvel-drafts " } as const;
/** For so long after this page began the one before it may not have ended yet. */
const LAST_PAGE_MS = 1000;

let naming: Promise<string | null> | null = null;

/** Names this page for others, who can tell by a lock whether it is still open. Null where the browser has none. */
export function thisPage(): Promise<string | null> {
  const name = newId();
  naming ??= takeLock(LOCKS.page + name).then(
    () => (globalThis.navigator?.locks ? name : null),
    () => null,
  );
  return naming;
}

/** The pages that are open, in all windows; null when the browser doesn't tell. */
export async function openPages(): Promise<ReadonlySet<string> | null> {
  const found = await globalThis.navigator?.locks?.query().catch(() => null);
  return found ? new Set(found.held?.map(({ name = "" }) => name.slice(LOCKS.page.length))) : null;
}

/** On a busy computer a page takes its time to end. */
const LONGEST_END_MS = 3000;

/** Told of a page that may just be ending. */
export async function hasEnded(page: string): Promise<boolean> {
  const letGo = await takeLock(LOCKS.page + page, LONGEST_END_MS).catch(() => async () => {});
  await letGo?.();
  return letGo !== null;
}

const ownKeys = new Map<string, () => Promise<void>>();
/** Of drawings that were closed a moment ago. */
const leftKeys = new Map<string, Promise<void>>();

/** Whether this page may keep drafts under the key: not while another window does, which they would take the place of. */
export async function takeDraftKey(key: string): Promise<boolean> {
  await leftKeys.get(key);
  if (ownKeys.has(key)) return true;
  const letGo = await takeLock(LOCKS.draftKey + key, LAST_PAGE_MS - performance.now()).catch(() => async () => {});
  if (letGo) ownKeys.set(key, letGo);
  return letGo !== null;
}

/** Whoever asks for the key from now on, in this window too, gets it once what was still to be `written` there is. */
export function letGoOfDraftKey(key: string, written: Promise<void> = Promise.resolve()): void {
  const left = written.then(async () => {
    const letGo = ownKeys.get(key);
    ownKeys.delete(key);
    await letGo?.();
    if (leftKeys.get(key) === left) leftKeys.delete(key);
  });
  leftKeys.set(key, left);
}
