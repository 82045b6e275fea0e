/** A disk for tests, whose files are lines. Each tells the whole drawing, and the last whole one counts. */

export type Mark = readonly [id: string, page: number, value: string];

export interface Content {
  readonly pages: readonly string[];
  /** What was typed into its form. */
  readonly typed: string;
  readonly markups: readonly Mark[];
  readonly signed?: string;
  readonly at?: number;
}

/** The end of a line is also what drafts take for the end of a whole file. */
const END = "%%EOF\n";
const LINE = /.+(?=%%EOF)/g;

export const encode = (text: string) => new TextEncoder().encode(text);
export const decode = (bytes: Uint8Array) => new TextDecoder().decode(bytes);

export const lineOf = (content: Content) => `${JSON.stringify(content)}${END}`;
/** Without an end that broke off. */
export const mended = (file: string) => file.slice(0, file.lastIndexOf(END) + END.length);
export const contentOf = (file: string): Content => JSON.parse(file.match(LINE)!.at(-1)!);
export const isSigned = (file: string) => file.includes("/ByteRange");

let salt = 100000;
/** Another number for each line that is written, as dates make files differ. */
export const nextNumber = () => ++salt;
const turned = (text: string) => [...text].reverse().join("");
/** Encryption never gives the same bytes twice. */
export const lock = (plain: string) => plain.replace(LINE, (text) => `#${nextNumber()}#${turned(text)}`);
export const plainOf = (file: string) => file.replace(/^#\d+#(.*)(?=%%EOF)/gm, (_, text) => turned(text));

export interface World {
  pause(what: string): Promise<void>;
  /** Whether something that may go wrong does so now. */
  fails(what: string): boolean;
}
/** `there` is the file that lies there now, as far as is known. */
export type Answer = { readonly ok: boolean; readonly there: string };

/** What the shell does with files: all that reads or writes one waits for what came before. */
export class TestDisk {
  /** Files that an update is being added to. */
  readonly appending = new Set<string>();
  readonly #last = new Map<string, Promise<unknown>>();

  constructor(
    readonly world: World,
    readonly files: Map<string, string>,
  ) {}

  read(path: string): Promise<string> {
    return this.#inTurn(path, async () => {
      await this.world.pause("read");
      return this.#at(path);
    });
  }

  /** Every write names the file that it means to replace: `seen`. Another one stays as it is. */
  write(path: string, seen: string, file: string): Promise<Answer> {
    return this.#inTurn(path, async () => {
      if (this.#at(path) !== seen) return { ok: false, there: this.#at(path) };
      const base = mended(seen);
      if (base && file.startsWith(base)) {
        this.appending.add(path);
        this.files.set(path, file.slice(0, (base.length + file.length) >> 1));
        await this.world.pause("append");
        const ok = !this.world.fails("append");
        this.files.set(path, ok ? file : base);
        this.appending.delete(path);
        if (!ok) return { ok, there: base };
      } else {
        await this.world.pause("copy");
        if (this.world.fails("copy")) return { ok: false, there: seen };
        if (this.#at(path) !== seen) return { ok: false, there: this.#at(path) };
        this.files.set(path, file); // a finished copy takes its place
      }
      // A share that no longer answers may have written all the same.
      return this.world.fails("answer") ? { ok: false, there: seen } : { ok: true, there: file };
    });
  }

  #at(path: string): string {
    return this.files.get(path) ?? "";
  }

  #inTurn<Result>(path: string, work: () => Promise<Result>): Promise<Result> {
    const done = (this.#last.get(path) ?? Promise.resolve()).then(work, work);
    this.#last.set(path, done);
    return done;
  }
}
