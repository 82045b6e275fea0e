import { expect, test } from "vitest";
import { drawingOfFile } from "./startingSession";

test("a session gets PDF drawings only, whatever a file is called", async () => {
  const read = (text: string) => drawingOfFile(new File([text], "plan.pdf")).read();
  await expect(read("hello")).rejects.toThrow("plan.pdf could not be read as a PDF.");
  expect(await read("%PDF-1.7\n")).toHaveLength(9);
});
