import type { CMapFetcher } from "@quorvel/fonts/pdf-fonts/cmaps/documentCMaps";
import type { RendererOptions } from "../renderer/rendererLibrary";

const CMAPS = /(^|\/)cmaps\/$/;
const FETCHABLE = /^(https?:|blob:|app:|\/)/;

/** Address of the character maps that are served beside the page; nothing outside a page. */
export function cmapBaseUrl(): string | undefined {
  if (typeof document === "undefined") return undefined;
  return new URL("cmaps/", document.baseURI).href;
}

/** Where the renderer finds the data files that drawings may need. The other folders stand beside the character maps. */
export function dataFolders(cMapUrl: string | undefined): Partial<RendererOptions> {
  if (!cMapUrl) return {};
  const folders = { cMapUrl, cMapPacked: true };
  if (!CMAPS.test(cMapUrl)) return folders;
  const beside = (name: string) => cMapUrl.replace(CMAPS, `$1${name}/`);
  return { ...folders, standardFontDataUrl: beside("standard_fonts"), wasmUrl: beside("wasm"), iccUrl: beside("iccs") };
}

/** Fetches packed character maps by name from a folder. */
export function cMapLoader(baseAddress: string): CMapFetcher {
  return async (name) => {
    if (typeof fetch !== "function" || !FETCHABLE.test(baseAddress)) return null;
    const reply = await fetch(`${baseAddress}${name}.bcmap`);
    return reply.ok ? new Uint8Array(await reply.arrayBuffer()) : null;
  };
}
