import "./stamps.css";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { FileButton } from "@app/widgets/button/FileButton";

/** Makes a stamp of a picture, on the current page. */
export function ImageStampForm() {
  return (
    <section className="stamp-section" aria-label="Image stamp">
      <p className="hint">
        Make a stamp from a picture file: a logo, a signature or a mark. PNG and JPEG keep their pixels as they are.
      </p>
      <FileButton
        icon="addImage"
        label="Image stamp file"
        accept="image/png,image/jpeg,image/gif,image/webp,image/bmp"
        onPick={([file]) => callEngine("Placing the picture", (adapter) => adapter.placeImageAsStamp(file))}
      >
        Choose a picture
      </FileButton>
    </section>
  );
}
