import { onTestFinished, vi } from "vitest";

/** Stands in for the browser's storage until the test ends, and gives what it holds. */
export function fakeStorage(entries: Readonly<Record<string, string>> = {}): Map<string, string> {
  const texts = new Map(Object.entries(entries));
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => void texts.set(key, text),
    removeItem: (key: string) => void texts.delete(key),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  return texts;
}
