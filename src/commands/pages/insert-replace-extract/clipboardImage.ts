import { isPictureName, isPictureType } from "./sources";

/** The first picture of a paste event, or of the system's clipboard. Null without one, and where it can't be read. */
export async function clipboardImage(items?: DataTransferItemList): Promise<File | null> {
  if (items) return pastedPicture(items);
  try {
    for (const item of await navigator.clipboard.read()) {
      const type = item.types.find(isPictureType);
      if (type) return new File([await item.getType(type)], pictureName(type), { type });
    }
  } catch {
    // The person or the browser refused it.
  }
  return null;
}

function pastedPicture(items: DataTransferItemList): File | null {
  const file = Array.from(items)
    .find(({ kind, type }) => kind === "file" && isPictureType(type))
    ?.getAsFile();
  if (!file || isPictureName(file.name)) return file ?? null;
  return new File([file], pictureName(file.type), { type: file.type });
}

function pictureName(type: string): string {
  return `Pasted image.${type === "image/png" ? "png" : "jpg"}`;
}
