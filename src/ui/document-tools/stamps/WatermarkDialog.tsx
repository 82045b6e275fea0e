/*
 * Lets a person choose a text or picture watermark, its look, rotation, place and pages, and turns
 * the choices into a spec on every render. When it opens, `usePlaced` reads the watermark that is
 * already on the sheets and fills in whatever hasn't been changed meanwhile. A picked file has to
 * pass the checks of `pickedPicture` before it takes the place of the text. `StampShell` receives
 * the finished spec and does the adding and removing, so nothing here touches the drawing.
 */
import "../documentTools.css";
import { Button } from "@app/widgets/button/Button";
import { FileButton } from "@app/widgets/button/FileButton";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import { imageHeaderSize, WATERMARK_PICTURE_LIMITS } from "@quorvel/editing/pages/output/stamps/stampPicture";
import type { WatermarkSpec } from "@quorvel/editing/pages/output/stamps/stampSpec";
import { useState } from "react";
import { NumberInput } from "../NumberInput";
import { chosenPages, placedWatermark } from "./stampCommands";
import { LookRow, PagesRow, StampOpacityField, StampShell } from "./stampFields";
import { ALL_PAGES, type StampLookInput, stampLook, stampLookInput } from "./stampLook";
import { unlessChosen, usePlaced } from "./usePlaced";

const FIRST_LOOK: StampLookInput = { font: "Helvetica-Bold", size: 72, colour: "#e44234", opacity: 30 };

interface WatermarkChoice {
  readonly text: string;
  /** Of a picture, in percent of the page's. */
  readonly width: number;
  readonly rotation: number;
  readonly place: "above" | "behind";
}

const FIRST: WatermarkChoice = { text: "DRAFT", width: 50, rotation: 45, place: "above" };

export function WatermarkDialog() {
  const [chosen, setChosen] = useState(FIRST);
  const [picture, setPicture] = useState<StampPicture | null>(null);
  const [look, setLook] = useState(FIRST_LOOK);
  const [pages, setPages] = useState(ALL_PAGES);
  // `usePlaced` keeps the callback of the first render, so it must rely on state setters with
  // functions and not on `chosen` or `picture`, which would be out of date by the time the read
  // ends.
  const isReading = usePlaced(placedWatermark, ({ imageScale, rotation, isBehind, ...placed }) => {
    const place = isBehind ? "behind" : "above";
    // A scale of 0.35 shows as 35. A text watermark has no scale, so the width keeps its first
    // value of 50 for a picture picked later.
    const width = imageScale === null ? FIRST.width : Math.round(imageScale * 100);
    // Fields are compared with `FIRST` one by one: if "COPY" was typed during the read and the
    // sheets have a rotation of 30, the text stays and the rotation becomes 30.
    setChosen(unlessChosen(FIRST, { text: placed.text || FIRST.text, width, rotation, place }));
    // A picture picked during the read wins over the one on the sheets.
    if (imageScale !== null) setPicture((now) => now ?? { name: "Picture on the sheets", bytes: "placed" });
    setLook(unlessChosen(FIRST_LOOK, stampLookInput(placed.look)));
    // Compared by identity: `PagesRow` hands over a new object at each edit, so even pages that
    // were set back to all count as chosen.
    setPages((now) => (now === ALL_PAGES ? chosenPages(placed.pages) : now));
  });
  const { text, width, rotation, place } = chosen;
  const choose = (part: Partial<WatermarkChoice>) => setChosen({ ...chosen, ...part });
  const [problem, setProblem] = useState<string | null>(null);
  const take = async ([file]: readonly File[]) => {
    setProblem(null);
    try {
      // Set only after the checks pass, so a file that fails leaves the former picture or text in
      // place and shows the problem.
      setPicture(await pickedPicture(file));
    } catch (error) {
      setProblem((error as Error).message);
    }
  };
  // Either a picture with its scale or a text goes in, not both. The text stays in `chosen`
  // meanwhile, so "Use text" brings it back.
  const spec: WatermarkSpec = {
    kind: "Watermark",
    ...(picture ? { image: picture.bytes, imageScale: width / 100 } : { text }),
    look: stampLook(look),
    rotation,
    behind: place === "behind",
    pages,
  };
  return (
    <StampShell spec={spec} isReading={isReading}>
      <div className="line">
        {picture ? (
          <>
            <span className="fill cut" title={picture.name}>
              {picture.name}
            </span>
            <Button onClick={() => setPicture(null)}>Use text</Button>
          </>
        ) : (
          <input
            className="input fill"
            aria-label="Watermark text"
            value={text}
            onChange={({ target }) => choose({ text: target.value })}
          />
        )}
        <FileButton label="Watermark image" accept="image/png,image/jpeg,.png,.jpg,.jpeg" onPick={take}>
          Image...
        </FileButton>
      </div>
      {picture ? (
        <div className="columns">
          <Field label="Width % of page">
            <NumberInput
              label="Image width"
              value={width}
              least={5}
              most={100}
              onChange={(value) => choose({ width: value })}
            />
          </Field>
          <StampOpacityField value={look.opacity} onChange={(opacity) => setLook({ ...look, opacity })} />
        </div>
      ) : (
        <LookRow look={look} onChange={setLook} />
      )}
      <div className="columns">
        <Field label="Rotation">
          <NumberInput
            label="Rotation"
            value={rotation}
            least={-180}
            most={180}
            onChange={(value) => choose({ rotation: value })}
          />
        </Field>
        <Field label="Place">
          <Choice
            label="Above or behind the page"
            value={place}
            choices={[
              { value: "above", label: "Above the page" },
              { value: "behind", label: "Behind the page" },
            ]}
            onChange={(value) => choose({ place: value })}
          />
        </Field>
      </div>
      <PagesRow pages={pages} onChange={setPages} />
      {problem && <Notice tone="error" text={problem} />}
    </StampShell>
  );
}

interface StampPicture {
  readonly name: string;
  /**
   * "placed" stands for the picture that is on the sheets already, whose bytes this dialog doesn't
   * hold.
   */
  readonly bytes: Uint8Array | "placed";
}

/** Reads a picture for a watermark. Fails with a sentence. */
async function pickedPicture(file: File): Promise<StampPicture> {
  // Checked before the file is read, so that one too big isn't loaded into memory.
  if (file.size > WATERMARK_PICTURE_LIMITS.bytes) throw new Error("The image is over 20 MB.");
  const bytes = new Uint8Array(await file.arrayBuffer());
  // Only the bytes are looked at, so a wrong file ending neither helps nor hurts.
  const size = imageHeaderSize(bytes);
  if (!size) throw new Error("Choose a PNG or JPEG image.");
  if (size.width * size.height > WATERMARK_PICTURE_LIMITS.pixels)
    throw new Error("The image has over 40 million pixels.");
  return { name: file.name, bytes };
}
