import type { OpenedFile } from "@quorvel/core/bridge/files";

/** A drawing without a token has no file yet that it could be saved to. */
export type Drawing = Pick<OpenedFile, "name" | "bytes" | "token">;

/** The drawing that the application was started with, or the sample plan. */
export async function firstDrawing(): Promise<Drawing> {
  const desktop = window.quorvelDesktop;
  if (desktop) {
    return new Promise((resolve) => {
      desktop.onOpen(resolve);
      desktop.ready();
    });
  }
  const served = new URLSearchParams(location.search).get("drawing");
  const address = served?.startsWith("/drawings/") ? served : "/samples/sample-plan.pdf";
  const name = address.slice(address.lastIndexOf("/") + 1);
  const response = await fetch(address);
  if (!response.ok) throw new Error(`${name} could not be read.`);
  return { token: "", name, bytes: new Uint8Array(await response.arrayBuffer()) };
}
