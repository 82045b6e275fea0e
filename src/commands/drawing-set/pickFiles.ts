interface FilePick {
  readonly accept: string;
  readonly multiple?: boolean;
  /** All files of a folder, whatever they are. */
  readonly isFolder?: boolean;
}

/**
 * Lets the person pick files; nothing happens when they pick none. The field stands on the page meanwhile: the desktop's
 * shell follows picks there, and only what it has seen picked can be saved in its place.
 */
export function pickFiles(
  { accept, multiple = false, isFolder = false }: FilePick,
  use: (files: readonly File[]) => void,
  giveUp?: () => void,
): void {
  const field = document.createElement("input");
  Object.assign(field, { type: "file", accept, multiple, webkitdirectory: isFolder, hidden: true });
  field.dataset.testid = "set-pick";
  field.addEventListener("cancel", () => {
    field.remove();
    giveUp?.();
  });
  field.addEventListener("change", () => {
    field.remove();
    const files = [...(field.files ?? [])];
    if (files.length > 0) use(files);
    else giveUp?.();
  });
  document.body.append(field);
  field.click();
}
