import type { Shell } from "../startup/shell";

const MAX_TITLE = 120;

/** Lets the person choose where several files go; `title` is the page's name for them. */
export async function chooseOutputFolder({ host, window, drawings }: Shell, title: unknown): Promise<string | null> {
  if (!window.current) return null;
  const files = typeof title === "string" && title.length <= MAX_TITLE ? title : "the files";
  await window.bringToFront();
  const folder = await drawings.folderOfShown();
  return host.dialogs.chooseFolder({ title: `Save ${files} in a folder`, folder, mayCreate: true });
}

/** Lets the person choose the folder through which several people work on one drawing. */
export async function chooseSharedFolder({ host, window, drawings }: Shell): Promise<string | null> {
  if (!window.current) return null;
  await window.bringToFront();
  const folder = await drawings.folderOfShown();
  return host.dialogs.chooseFolder({ title: "Pick the shared folder that holds the drawing", folder });
}
