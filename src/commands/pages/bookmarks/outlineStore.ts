import { type Drawing, frontDrawing, onDrawingChange, onFrontChange } from "@app/state/drawing";
import { currentAdapter } from "@app/state/engine-access";
import { Store } from "@app/state/store";
import type { OutlineItem } from "@quorvel/editing/pages/navigation/outlines";

interface OutlineState {
  /** Null while they aren't read. */
  readonly items: readonly OutlineItem[] | null;
  /** The drawing is so large that its bookmarks are read only when somebody asks for them. */
  readonly isLarge: boolean;
  /** A sentence when they can't be read. */
  readonly error: string | null;
}

const UNREAD: OutlineState = { items: null, isLarge: false, error: null };

/** The bookmarks of the drawing in front, while somebody follows them. */
export const outlineStore = new Store<OutlineState>(UNREAD);

/** The drawing and its bytes or file that the store speaks of. */
let shown: { readonly drawing: Drawing; readonly content: unknown } | null = null;
let isPaused = false;

/** Keeps the store to the drawing in front. Gives the function that ends it. */
export function followOutline(): () => void {
  const follow = () => void (isPaused || readOutlineNow());
  const offs = [onFrontChange(follow), onDrawingChange((drawing) => drawing === frontDrawing() && follow())];
  follow();
  return () => {
    for (const off of offs) off();
  };
}

/** While the work runs, changes of the drawing don't make the store read: it is told what the bookmarks are. */
export async function withOutline(items: readonly OutlineItem[], work: () => Promise<void>): Promise<void> {
  isPaused = true;
  try {
    await work();
  } finally {
    isPaused = false;
  }
  outlineStore.set({ items });
  await readOutlineNow(true);
}

/** Reads the bookmarks where they have changed. Those of a large drawing are read only when `isAsked`. */
export async function readOutlineNow(isAsked = false): Promise<void> {
  const drawing = frontDrawing();
  if (!drawing) return; // it is being shown anew, or another one comes
  const content = drawing.bytes ?? drawing.file;
  if (shown?.drawing === drawing && shown.content === content && !(isAsked && outlineStore.get().isLarge)) return;
  if (shown?.drawing !== drawing) outlineStore.set(UNREAD);
  const reading = { drawing, content };
  shown = reading;
  if (!drawing.bytes && !isAsked) {
    outlineStore.set({ ...UNREAD, isLarge: true });
    return;
  }
  try {
    outlineStore.set({ isLarge: false });
    const items = await readItems(drawing.bytes ?? (await currentAdapter().readDocumentBytes()));
    if (shown === reading)
      outlineStore.set(({ items: before }) => ({ items: keepIds(before ?? [], items), error: null }));
  } catch (error) {
    if (shown !== reading) return;
    const reason = error instanceof Error ? error.message : String(error);
    outlineStore.set({ ...UNREAD, error: `The bookmarks can't be read: ${reason}` });
  }
}

async function readItems(bytes: Uint8Array | null): Promise<readonly OutlineItem[]> {
  if (!bytes) return [];
  const [{ loadPdf }, { readOutlineFrom }] = await Promise.all([
    import("@quorvel/editing/pages/frame"),
    import("@quorvel/editing/pages/navigation/outlines"),
  ]);
  return readOutlineFrom(await loadPdf(bytes), { names: true }).items;
}

/** Every reading gives new ids. What stands where it stood keeps its own, so that it stays selected. */
export function keepIds(before: readonly OutlineItem[], read: readonly OutlineItem[]): readonly OutlineItem[] {
  return read.map((item, index) => {
    const former = before[index];
    return former ? { ...item, id: former.id, children: keepIds(former.children, item.children) } : item;
  });
}
