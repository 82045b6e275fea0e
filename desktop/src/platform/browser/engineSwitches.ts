/**
 * The engine's switches that a command line may carry, with the form of their values. No other passes: a shell puts the
 * names of files there too, and some switches run programs or open the window to others.
 */
const KNOWN_SWITCHES: Readonly<Record<string, RegExp>> = {
  "force-device-scale-factor": /^\d+(\.\d+)?$/,
  "force-gpu-mem-discardable-limit-mb": /^\d+$/,
  "js-flags": /^( *--[a-z-]+(=\d+)?)* *$/,
  "ozone-platform": /^(x11|wayland)$/,
  "ozone-platform-hint": /^(auto|x11|wayland)$/,
  "disable-gpu": /^$/,
};

/** The engine's switches: those of this process's own command line, and those that the shell adds. */
export class CommandLineSwitches {
  readonly #values = new Map<string, string>();

  constructor(argv: readonly string[]) {
    for (const part of argv) {
      const [, name = "", value = ""] = /^--([^=]+)=?(.*)$/s.exec(part) ?? [];
      if (Object.hasOwn(KNOWN_SWITCHES, name) && KNOWN_SWITCHES[name]!.test(value)) this.#values.set(name, value);
    }
  }

  /** The value of a switch on the command line or set since; null when it isn't there. */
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
