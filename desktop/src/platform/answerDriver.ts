import type { PageContents } from "./desktopHost";

interface Question {
  id: number;
  /** An expression for the page. */
  evaluate: string;
}

/** Lets the process that started this one look into the page: tests of the whole application do. */
export function answerDriver(contents: PageContents): void {
  if (!process.send) return;
  process.on("message", async ({ id, evaluate }: Question) => {
    const answer = await contents.evaluate(evaluate).then(
      (value) => ({ id, value }),
      (error: Error) => ({ id, error: error.message }),
    );
    process.send?.(answer);
  });
  process.once("disconnect", () => process.exit());
}
