import { rmSync } from "node:fs";
import { join } from "node:path";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { PageLink } from "../../bridge/pageLink";
import type { DesktopHost } from "../../platform/desktopHost";
import type { MainWindow } from "../mainWindow";
import { readJsonSync, writeJsonSync } from "./jsonFiles";

const LIMITS = { keyCharacters: 500, characters: 20_000_000 };
/** People who move a slider make many choices in a row. */
const WRITE_AFTER_MS = 300;

/**
 * What people chose, saved tools and stamps among it, stands in the browser's storage, which it writes to disk seconds later,
 * or many minutes once it has done so often. So the shell notes it, too, until the window closes as it should: after a crash
 * the next page gets it back.
 */
export class KeptChoices {
  readonly #file: string;
  readonly #choices: Map<string, string>;
  /** Until the first page has them: from then on its storage knows better. */
  #lost: Readonly<Record<string, string>> | undefined;
  #writing: NodeJS.Timeout | undefined;

  constructor(host: DesktopHost, page: PageLink, window: MainWindow) {
    this.#file = join(host.userData, "choices.json");
    const stored = readJsonSync(this.#file);
    this.#choices = new Map(Object.entries(isPlainObject(stored) ? stored : {}).filter(isChoice));
    if (this.#choices.size > 0) this.#lost = Object.fromEntries(this.#choices);
    page.on("desktop:keep-choice", (key, text) => this.#keep([key, text]));
    window.events.on("closing", () => this.#forget());
  }

  take(): Readonly<Record<string, string>> | undefined {
    const lost = this.#lost;
    this.#lost = undefined;
    return lost;
  }

  #keep(choice: [unknown, unknown]): void {
    if (!isChoice(choice)) return;
    this.#choices.set(...choice);
    this.#writing ??= setTimeout(() => this.#write(), WRITE_AFTER_MS).unref();
  }

  #write(): void {
    this.#writing = undefined;
    try {
      writeJsonSync(this.#file, Object.fromEntries(this.#choices));
    } catch {
      // The browser's storage has them all the same.
    }
  }

  /** The browser writes all that it has when it is closed. */
  #forget(): void {
    clearTimeout(this.#writing);
    this.#writing = undefined;
    rmSync(this.#file, { force: true });
  }
}

function isChoice(choice: readonly [unknown, unknown]): choice is [string, string] {
  const [key, text] = choice;
  if (typeof key !== "string" || typeof text !== "string") return false;
  return key.length <= LIMITS.keyCharacters && text.length <= LIMITS.characters;
}
