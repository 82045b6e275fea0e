import type { EngineSwitches } from "../desktopHost";

/** The engine's switches: those of this process's own command line, and those that the shell adds. */
export class CommandLineSwitches implements EngineSwitches {
  readonly #values = new Map<string, string>();

  constructor(argv: readonly string[]) {
    for (const part of argv) {
      const [, name, value] = /^--([^=]+)=?(.*)$/s.exec(part) ?? [];
      if (name) this.#values.set(name, value ?? "");
    }
  }

  get(name: string): string | null {
    return this.#values.get(name) ?? null;
  }

  set(name: string, value = ""): void {
    this.#values.set(name, value);
  }

  list(): string[] {
    return [...this.#values].map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`));
  }
}
