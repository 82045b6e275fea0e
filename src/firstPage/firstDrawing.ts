import type { OpenedFile } from "@quorvel/core/bridge/files";

export type Drawing = Pick<OpenedFile, "name" | "bytes">;

/** The drawing that the desktop window was started with; in an ordinary browser the sample plan. */
export async function firstDrawing(): Promise<Drawing> {
  const desktop = window.quorvelDesktop;
  if (desktop) {
    return new Promise((resolve) => {
      desktop.onOpen(resolve);
      desktop.ready();
    });
  }
  const response = await fetch("/samples/sample-plan.pdf");
  if (!response.ok) throw new Error("The sample plan is missing.");
  return { name: "sample-plan.pdf", bytes: new Uint8Array(await response.arrayBuffer()) };
}
