import "./stamps.css";
import { pickFiles } from "@app/commands/drawing-set/pickFiles";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";

const PICTURES = "image/png,image/jpeg,image/gif,image/webp,image/bmp";

function pickPicture(): void {
  const drawing = frontDrawing(); // another one may come while the person looks for the picture
  pickFiles({ accept: PICTURES }, ([picture]) => {
    void callEngine("Placing the picture", (engine) => engine.placeImageAsStamp(picture!), drawing);
  });
}

/** Makes a stamp of a picture, on the current page. */
export function ImageStampForm() {
  return (
    <section className="stamp-section" aria-label="Image stamp">
      <p className="hint">
        Make a stamp from a picture file: a logo, a signature or a mark. PNG and JPEG keep their pixels as they are.
      </p>
      <Button icon="addImage" onClick={onFirstClick(pickPicture)}>
        Choose a picture
      </Button>
    </section>
  );
}
