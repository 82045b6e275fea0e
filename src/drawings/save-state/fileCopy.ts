import type { Drawing } from "@app/state/drawing";
import { draftStorage, keepCopyOf } from "../drafts";

/** The copy of a drawing's file, for a browser that can't open the file again by itself. */
export class FileCopy {
  #state: "none" | "asked" | { readonly id: string } = "none";

  get id(): string | null {
    return typeof this.#state === "object" ? this.#state.id : null;
  }

  /** It was kept by the page before this one. */
  found(id: string): void {
    this.#state = { id };
  }

  /** Once for each file, when the first change is made. `tell` hears why there is none, or null. */
  keep({ name, disk }: Drawing, tell: (note: string | null) => void): void {
    if (this.#state !== "none" || !disk) return;
    this.#state = "asked";
    void keepCopyOf(name, disk.bytes).then(
      (copy) => {
        if (this.#state !== "asked") return;
        if ("id" in copy) this.#state = copy;
        tell("note" in copy ? copy.note : null);
      },
      () => {}, // the draft itself is kept all the same
    );
  }

  drop(): void {
    const { id } = this;
    this.#state = "none";
    if (id === null) return;
    void draftStorage()
      .durable.then((durable) => durable.deleteFile(id))
      .catch(() => {}); // left over at worst
  }
}
