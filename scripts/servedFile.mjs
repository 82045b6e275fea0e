import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";

/** Has Vite's preview server answer everything below this address with the file, whole or a part of it. */
export function servedFile(address, file) {
  return {
    name: "served-file",
    configurePreviewServer({ middlewares }) {
      middlewares.use(address, (request, response) => void answer(file, request, response));
    },
  };
}

export async function answer(file, { method, headers }, response) {
  const found = await stat(file).catch(() => null);
  if (!found) return response.writeHead(404).end();
  const { size, mtimeMs } = found;
  const etag = `"${size}-${Math.floor(mtimeMs)}"`;
  const isSame = (headers["if-range"] ?? etag) === etag;
  const range = isSame ? rangeOf(headers.range, size) : null;
  response.setHeader("Content-Type", "application/pdf");
  response.setHeader("Accept-Ranges", "bytes");
  response.setHeader("ETag", etag);
  if (range && range.start > range.end) return response.writeHead(416, { "Content-Range": `bytes */${size}` }).end();
  const { start, end } = range ?? { start: 0, end: size - 1 };
  response.writeHead(range ? 206 : 200, {
    "Content-Length": end - start + 1,
    ...(range && { "Content-Range": `bytes ${start}-${end}/${size}` }),
  });
  if (method === "HEAD" || size === 0) return response.end();
  const stream = createReadStream(file, { start, end });
  stream.on("error", () => response.destroy()).pipe(response);
  response.on("close", () => stream.destroy());
}

/** The first and the last byte asked for; null for the whole file. Several parts at once aren't given. */
function rangeOf(header, size) {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? "") ?? [];
  if (!first && !last) return null;
  if (!first) return { start: last === "0" ? size : Math.max(0, size - last), end: size - 1 };
  if (last && Number(last) < Number(first)) return null;
  return { start: Number(first), end: Math.min(last ? Number(last) : size, size - 1) };
}
