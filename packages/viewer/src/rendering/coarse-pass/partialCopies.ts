/** The usual time between the pictures of a page that takes long. */
export const PARTIAL_EVERY_MS = 1800;

export interface PartialCopyOptions {
  /** Until the first copy is made, and between the first ones until `everyMs` have passed. */
  readonly firstMs?: number;
  readonly everyMs: number;
  /** Whether there is anything to copy yet. */
  readonly ready: () => boolean;
  /** How far the render has come in its drawing list. */
  readonly state: () => { readonly position?: number } | null | undefined;
  readonly copy: () => void;
}

/** Has a render in progress copied whenever it has come further; the answer stops that. */
export function startPartialCopies({ firstMs = 200, everyMs, ready, state, copy }: PartialCopyOptions): () => void {
  const firstInterval = Math.max(Math.min(firstMs, everyMs), 1);
  const startedAt = performance.now();
  let copiedAt: number | null = null;
  let timer = setTimeout(tick, firstInterval);

  function tick(): void {
    const isEarly = copiedAt === null || performance.now() - startedAt < everyMs;
    timer = setTimeout(tick, isEarly ? firstInterval : everyMs);
    if (!ready()) return;
    const position = state()?.position ?? -1;
    if (position === 0 || position === copiedAt) return;
    copiedAt = position;
    copy();
  }
  return () => clearTimeout(timer);
}
