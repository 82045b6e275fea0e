import { newId } from "@quorvel/annotations/model/markupRecord";

/** Locks of the browser tell windows of each other. They end with the page that holds them, however it ends. */
const LOCKS = { page: "quorvel-page ", draftKey: "quorvel-drafts " } as const;
/** The page before this one may end only now. */
const LAST_PAGE_MS = 1000;

let naming: Promise<string | null> | null = null;

/** Names this page for others, who can tell by a lock whether it is still open. Null where the browser has none. */
export function thisPage(): Promise<string | null> {
  const name = newId();
  naming ??= lock(LOCKS.page + name).then(
    (letGo) => letGo && name,
    () => null,
  );
  return naming;
}

/** The pages that are open, in all windows; null when the browser doesn't tell. */
export async function openPages(): Promise<ReadonlySet<string> | null> {
  const found = await globalThis.navigator?.locks?.query().catch(() => null);
  return found ? new Set(found.held?.map(({ name = "" }) => name.slice(LOCKS.page.length))) : null;
}

const ownKeys = new Map<string, (() => void) | null>();

/** Whether this page may keep drafts under the key: not while another window does, which they would take the place of. */
export async function takeDraftKey(key: string): Promise<boolean> {
  if (ownKeys.has(key)) return true;
  try {
    ownKeys.set(key, await lock(LOCKS.draftKey + key, AbortSignal.timeout(LAST_PAGE_MS)));
    return true;
  } catch (error) {
    return !(error instanceof DOMException && error.name === "TimeoutError");
  }
}

export function letGoOfDraftKey(key: string): void {
  ownKeys.get(key)?.();
  ownKeys.delete(key);
}

/** Gives what lets go of it, or null where the browser has no locks. */
async function lock(name: string, signal?: AbortSignal): Promise<(() => void) | null> {
  const { locks } = globalThis.navigator ?? {};
  if (!locks) return null;
  return new Promise((resolve, reject) => {
    const untilLetGo = () => new Promise<void>((letGo) => resolve(letGo));
    locks.request(name, { signal }, untilLetGo).catch(reject);
  });
}
