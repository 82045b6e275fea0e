/*
 * Decodes JBIG2 and fax scans and JPEG 2000 pictures with WebAssembly decoders that are fetched on
 * first use. Two module-level promises hold one decoder of each sort, which all callers share, so
 * later pictures skip the download. An error caught on the way empties the slot concerned, and the
 * next picture loads its decoder afresh.
 */
import type { JpegCodec } from "@quorvel/editing/content/pictures/samples/decodedPicture";
import { cmapBaseUrl, dataFolders } from "@quorvel/viewer/document/opening/dataFolders";
import type { JpxDecoder, ScanDecoder } from "@quorvel/viewer/document/renderer/pictureDecoders";

/** The renderer's own decoders, which are fetched with the first picture that needs them. */
let scans: Promise<ScanDecoder> | null = null;
let jpx: Promise<JpxDecoder> | null = null;

async function decoderFile(name: string): Promise<ArrayBuffer> {
  const reply = await fetch(`${dataFolders(cmapBaseUrl()).wasmUrl}${name}`);
  if (!reply.ok) throw new Error(`${name} could not be loaded`);
  return reply.arrayBuffer();
}

async function loadScans(): Promise<ScanDecoder> {
  const { ScanDecoder } = await import("@quorvel/viewer/document/renderer/pictureDecoders");
  return ScanDecoder.load(await decoderFile("jbig2.wasm"));
}

async function loadJpx(): Promise<JpxDecoder> {
  const { JpxDecoder } = await import("@quorvel/viewer/document/renderer/pictureDecoders");
  return JpxDecoder.load(await decoderFile("openjpeg.wasm"));
}

/** Reads scans and JPEG 2000 pictures, which browsers can't. */
export const scanCodec: Required<Pick<JpegCodec, "decodeScan" | "decodeJpx">> = {
  async decodeScan(scan) {
    // The promise is stored before it settles, so two scans that arrive together wait for one
    // download instead of starting two.
    scans ??= loadScans();
    try {
      const decoder = await scans;
      const { format, bytes, globals, parameters } = scan;
      return format === "JBIG2Decode"
        ? decoder.decodeJbig2(bytes, scan, globals)
        : decoder.decodeFax(bytes, scan, parameters);
    } catch (error) {
      scans = null; // a decoder that has stopped is of no use any more
      throw error;
    }
  },
  async decodeJpx(bytes, components, isPalette) {
    jpx ??= loadJpx();
    try {
      return (await jpx).decode(bytes, components, isPalette);
    } catch (error) {
      // This also covers a load that failed: a rejected promise kept here would fail every later
      // picture without another try.
      jpx = null;
      throw error;
    }
  },
};
