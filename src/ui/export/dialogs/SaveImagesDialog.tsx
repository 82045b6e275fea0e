/*
 * Shows the choices for saving pages as PNG, JPEG or TIFF and starts `saveAsImages` with them. One
 * options object holds the choices for all three types, and the chosen type decides which extra
 * fields are visible. The typed range is parsed on each render, and the resulting pages decide
 * whether saving is possible, what the button says and which sheet the size line describes.
 * `useExportRun` supplies the run state, which locks the fields and puts the progress in place of
 * the size line.
 */
import "../../document-tools/documentTools.css";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import type { PageImageOptions } from "@quorvel/convert/pictures/pageImages";
import {
  type ImageFormat,
  PICTURE_LIMITS,
  parsePictureRange,
  pixelSize,
} from "@quorvel/convert/pictures/pictureOptions";
import { useState } from "react";
import { NumberInput } from "../../document-tools/NumberInput";
import { saveAsImages } from "../saveImages";
import { PageProgress, PagesField, ResolutionFields } from "./PageChoice";
import { useExportRun } from "./useExportRun";

const TYPES: readonly { readonly value: ImageFormat; readonly label: string }[] = [
  { value: "png", label: "PNG" },
  { value: "jpeg", label: "JPEG" },
  { value: "tiff", label: "TIFF" },
];

/**
 * Quality and the TIFF choices are kept even while their fields are hidden, so switching from JPEG
 * to PNG and back doesn't lose the quality that was set.
 */
const START = {
  format: "png",
  dpi: PICTURE_LIMITS.defaultDpi,
  range: "",
  markups: true,
  quality: 90,
  oneTiff: true,
  tiffCompression: "packbits",
} as const satisfies PageImageOptions;

/** Saves pages of the drawing as pictures. */
export function SaveImagesDialog() {
  const sheets = useAppStore(({ doc }) => doc.pages);
  const { running, canStart, start, close } = useExportRun();
  // The explicit type is needed because `as const` narrows START to its literal values; without it
  // `format` could only ever be "png".
  const [options, setOptions] = useState<PageImageOptions & { readonly dpi: number }>(START);
  const change = (changed: Partial<typeof options>) => setOptions((before) => ({ ...before, ...changed }));
  const { format, dpi, range, oneTiff } = options;
  const pages = parsePictureRange(range, sheets.length) ?? [];
  // Several pages need a zip unless one TIFF holds them all. Two pages as PNG give "Save zip", and
  // the same two as TIFF with `oneTiff` on give "Save image". With no pages this is false too, so
  // the disabled button reads "Save image".
  const isZip = pages.length > 1 && !(format === "tiff" && oneTiff);
  // Page numbers count from 1 and the array from 0. Without a page the index becomes -1, which
  // gives undefined, and the size line stays blank.
  const first = sheets[(pages[0] ?? 0) - 1];
  return (
    <DialogShell
      title="Save as image"
      onClose={close}
      holdsBackdrop={running !== null}
      footer={
        <DialogButtons
          onCancel={close}
          busy={running !== null}
          disabled={!canStart || pages.length === 0}
          onClick={() => void start((run) => saveAsImages(options, run))}
        >
          {running ? "Saving..." : isZip ? "Save zip" : "Save image"}
        </DialogButtons>
      }
    >
      <fieldset className="document-tool" disabled={running !== null}>
        <div className="columns">
          <Field label="Type">
            <Choice label="Image type" value={format} choices={TYPES} onChange={(type) => change({ format: type })} />
          </Field>
          {format === "jpeg" && (
            <Field label="Quality %">
              <NumberInput
                label="JPEG quality"
                value={options.quality}
                least={10}
                most={100}
                onChange={(quality) => change({ quality })}
              />
            </Field>
          )}
        </div>
        {format === "tiff" && (
          <div>
            <CheckRow label="One file for all pages" value={oneTiff} onChange={(one) => change({ oneTiff: one })} />
            <CheckRow
              label="Smaller file"
              value={options.tiffCompression === "packbits"}
              onChange={(packs) => change({ tiffCompression: packs ? "packbits" : "none" })}
            />
          </div>
        )}
        <PagesField range={range} onChange={(typed) => change({ range: typed })} />
        <ResolutionFields dpi={dpi} most={PICTURE_LIMITS.maxDpi} onChange={(typed) => change({ dpi: typed })} />
        <CheckRow label="With markups" value={options.markups} onChange={(markups) => change({ markups })} />
        {running ? <PageProgress running={running} /> : <p className="quiet">{first ? sizeText(first, dpi) : ""}</p>}
      </fieldset>
    </DialogShell>
  );
}

/**
 * The size in pixels of one sheet at the chosen resolution. When `pixelSize` had to reduce it, the
 * text also names the dpi that was used instead of the one asked for.
 */
function sizeText(sheet: { readonly width: number; readonly height: number }, dpi: number): string {
  const size = pixelSize(sheet.width, sheet.height, dpi);
  const cut = size.reduced ? ` (cut to ${size.dpi} dpi, the most that fits 40 megapixels)` : "";
  return `${size.width} x ${size.height} px${cut}`;
}
