/*
 * Mounts the hook in an empty component and takes it through three picks, each of which is read
 * until the test ends it by hand.
 */
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { useFileReading } from "./useFileReading";

/**
 * Every render replaces this, so the polls below see the latest state.
 */
let shown = {} as ReturnType<typeof useFileReading>;

function Reader({ read }: { readonly read: Parameters<typeof useFileReading>[0] }) {
  shown = useFileReading(read);
  return null;
}

test("files that come while others are read wait for them, and all that went wrong is told", async () => {
  const begun: string[] = [];
  const ends: (() => void)[] = [];
  const read = async ([file]: readonly File[]) => {
    begun.push(file!.name);
    // Stays pending until the test calls the stored function.
    await new Promise<void>((resolve) => ends.push(resolve));
    if (file!.name === "a") throw new Error("a is damaged.");
    return [`${file!.name} is long.`];
  };
  const root = createRoot(document.createElement("div"));
  root.render(<Reader read={read} />);
  // Before the first render isReading is undefined, so this waits until add exists.
  await expect.poll(() => shown.isReading).toBe(false);
  const files = ["a", "b", "c"].map((name) => new File([], name));
  for (const file of files) shown.add([file]);
  for (const [index, { name }] of files.entries()) {
    await expect.poll(() => begun.at(-1)).toBe(name);
    // The count shows that no later pick has begun early.
    expect([begun.length, shown.isReading]).toEqual([index + 1, true]);
    ends[index]!();
  }
  await expect.poll(() => shown.isReading).toBe(false);
  expect(shown.problem).toBe("a is damaged. b is long. c is long.");
  root.unmount();
});
