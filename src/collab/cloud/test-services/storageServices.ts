/*
 * Plays five storage services, each with its own tree of sample files and a list of routes over
 * it. A route finds a node and itemOf puts it into the form of that service; uploads end in
 * tree.add, so later listings and downloads see them. The tree belongs to one call, so calling a
 * function again starts afresh from the samples. The services differ in how nodes are addressed,
 * by id, path or bare number, and in what a missing node or a taken name leads to.
 */
import { joinBytes } from "@quorvel/core/bytes";
import type { HttpAnswer, HttpRequest } from "../connectors/http";
import {
  BOX_API,
  BOX_UPLOAD,
  DROPBOX_API,
  DROPBOX_CONTENT,
  EGNYTE_API_PATH,
  egnyteAddress,
  GRAPH_API,
  PROCORE_API,
} from "../serviceAddresses";
import { SITE_NAME } from "./names";
import { type TestNode, TestTree } from "./TestTree";
import { binary, fileIn, json, sentBytes, sentForm, sentJson, type TestRoute } from "./testService";

// ---- Microsoft Graph

const DRIVE = "drive1";
const UPLOADS = "https://uploads.graph.example";

/** An upload in slices that has begun. */
interface Upload {
  readonly parent: string;
  readonly name: string;
  /**
   * Kept in order of arrival and joined that way, so the slices must be sent from first to last.
   */
  readonly slices: Uint8Array[];
}

export function graphRoutes(service: "onedrive" | "sharepoint", plan: Uint8Array): readonly TestRoute[] {
  const tree = new TestTree("root");
  tree.addSamples(tree.root, plan);
  const uploads: Upload[] = [];
  const itemOf = ({ id, name, kind, stamp, bytes }: TestNode) => ({
    id,
    name,
    size: bytes.length,
    lastModifiedDateTime: stamp,
    parentReference: { driveId: DRIVE },
    ...(kind === "folder"
      ? { folder: { childCount: tree.children(id).length } }
      : { file: { mimeType: "application/pdf" } }),
  });
  const missing = () => json({ error: { message: "itemNotFound" } }, 404);
  // A file's id counts as missing here too, because tree.folder checks the kind.
  const listing = (folder: string) =>
    tree.folder(folder) ? json({ value: tree.children(folder).map(itemOf) }) : missing();
  // The file is stored under the name that freeName gives, so callers should read the name from
  // the answer rather than rely on the one they sent.
  const add = (parent: string, name: string, bytes: Uint8Array) =>
    tree.folder(parent) ? json(itemOf(tree.add(parent, tree.freeName(parent, name), "file", bytes)), 201) : missing();
  const beginUpload = (parent: string, name: string) => {
    uploads.push({ parent, name, slices: [] });
    // The length is read after the push, so upload numbers begin at 1 while the array begins at 0.
    // The PUT route for slices takes the 1 off again.
    return json({ uploadUrl: `${UPLOADS}/${uploads.length}` });
  };
  const sites = (...names: readonly string[]) =>
    json({ value: names.map((name) => ({ id: `site-${name.toLowerCase()}`, name, displayName: name })) });
  // The ways to address a folder, each with a function that gets the node's id from the parts of
  // the address. The routes for listing, small uploads and upload sessions are made for each of
  // them. The drive id is not looked at, as there is one tree.
  const folders = [
    [`${GRAPH_API}/me/drive/root`, () => tree.root],
    [`${GRAPH_API}/drives/{drive}/root`, () => tree.root],
    [`${GRAPH_API}/drives/{drive}/items/{item}`, ({ item = "" }: Readonly<Record<string, string>>) => item],
  ] as const;
  return [
    { route: `GET ${GRAPH_API}/me/drive`, answer: () => json({ id: DRIVE }) },
    {
      route: `GET ${GRAPH_API}/me/followedSites`,
      answer: () => (service === "sharepoint" ? sites("Projects") : sites()),
    },
    { route: `GET ${GRAPH_API}/sites`, answer: () => sites("Support") },
    {
      route: `GET ${GRAPH_API}/sites/{site}/drives`,
      answer: () => json({ value: [{ id: DRIVE, name: "Documents" }] }),
    },
    {
      route: `GET ${GRAPH_API}/drives/{drive}/items/{item}/content`,
      answer: ({ item = "" }) => {
        const file = tree.file(item);
        return file ? binary(file.bytes) : missing();
      },
    },
    ...folders.flatMap(([place, folderOf]): TestRoute[] => [
      { route: `GET ${place}/children`, answer: (parts) => listing(folderOf(parts)) },
      {
        route: `PUT ${place}:/{name}:/content`,
        // A segment cannot hold a bare colon, so the name ends where ":/content" begins. The group
        // is part of the pattern, so the name is there whenever this route matches.
        answer: async (parts, request) => add(folderOf(parts), parts.name!, await sentBytes(request)),
      },
      {
        route: `POST ${place}:/{name}:/createUploadSession`,
        // The folder is checked before the session begins, so a wrong folder fails at once and not
        // after the last slice.
        answer: (parts) => (tree.folder(folderOf(parts)) ? beginUpload(folderOf(parts), parts.name!) : missing()),
      },
    ]),
    {
      route: `PUT ${UPLOADS}/{upload}`,
      answer: async ({ upload: number }, request) => {
        const upload = uploads[Number(number) - 1];
        if (!upload) return missing();
        // The slice is stored before the range is read, so that the last one is part of the joined
        // file.
        upload.slices.push(await sentBytes(request));
        // For "bytes 0-99/250" last is 99 and total 250, so next is 100 and more slices are
        // awaited. "bytes 200-249/250" gives 250, which is not below the total, and the file is
        // added. Without the header both numbers are NaN, the comparison is false, and the slice
        // counts as the last.
        const [, last, total] = /-(\d+)\/(\d+)$/.exec(request.headers?.["Content-Range"] ?? "") ?? [];
        const next = Number(last) + 1;
        if (next < Number(total)) return json({ nextExpectedRanges: [`${next}-`] }, 202);
        return add(upload.parent, upload.name, joinBytes(upload.slices));
      },
    },
  ];
}

// ---- Box

export function boxRoutes(plan: Uint8Array): readonly TestRoute[] {
  const tree = new TestTree("0");
  tree.addSamples(tree.root, plan);
  const itemOf = ({ id, name, kind, stamp, bytes }: TestNode) => ({
    type: kind,
    id,
    name,
    size: bytes.length,
    modified_at: stamp,
  });
  return [
    {
      route: `GET ${BOX_API}/folders/{folder}/items`,
      answer: ({ folder = "" }, { url }) => {
        const query = new URL(url).searchParams;
        // A missing offset is null, which Number turns into 0, the first page.
        const offset = Number(query.get("offset"));
        const all = tree.children(folder);
        // A missing limit, or one of 0, means 100. With offset 100 and 250 children this gives
        // entries 100 to 199, while total_count stays 250 so that the caller knows to go on.
        const page = all.slice(offset, offset + (Number(query.get("limit")) || 100));
        return json({ total_count: all.length, entries: page.map(itemOf) });
      },
    },
    {
      route: `GET ${BOX_API}/files/{file}/content`,
      answer: ({ file = "" }) => binary(tree.file(file)?.bytes ?? new Uint8Array()),
    },
    {
      route: `POST ${BOX_UPLOAD}/files/content`,
      answer: async (_, request) => {
        const form = sentForm(request);
        const { name, parent } = JSON.parse(String(form.get("attributes")));
        // freeName only serves as a test here: a name that comes back changed is taken. The upload
        // is then refused with 409, where the Graph and Dropbox routes store it under the free
        // name.
        if (tree.freeName(parent.id, name) !== name) {
          return json({ message: "Item with the same name already exists" }, 409);
        }
        return json({ entries: [itemOf(tree.add(parent.id, name, "file", await fileIn(form, "file")))] }, 201);
      },
    },
  ];
}

// ---- Dropbox

export function dropboxRoutes(plan: Uint8Array): readonly TestRoute[] {
  const tree = new TestTree("root");
  tree.addSamples(tree.root, plan);
  const itemOf = ({ id, name, kind, stamp, bytes }: TestNode) => ({
    ".tag": kind,
    id: `id:${id}`,
    name,
    path_display: tree.path(id),
    path_lower: tree.path(id).toLowerCase(),
    ...(kind === "file" && { size: bytes.length, server_modified: stamp }),
  });
  const missing = () => json({ error_summary: "path/not_found/" }, 409);
  // The paths of this service are plain text.
  const nodeAt = (path: string) =>
    path.startsWith("id:") ? tree.get(path.slice(3)) : tree.byPath(path.split("/").map(encodeURIComponent).join("/"));
  // The body of a content request is the file itself, so its arguments travel as JSON in a header.
  const argumentOf = ({ headers }: HttpRequest) => JSON.parse(headers?.["Dropbox-API-Arg"] ?? "{}");
  return [
    {
      route: `POST ${DROPBOX_API}/files/list_folder`,
      answer: async (_, request) => {
        const folder = nodeAt(String((await sentJson(request)).path));
        if (folder?.kind !== "folder") return missing();
        // The whole folder fits in one answer, so the cursor stands for nothing and the continue
        // route has no more entries to give.
        return json({ entries: tree.children(folder.id).map(itemOf), cursor: "c", has_more: false });
      },
    },
    {
      route: `POST ${DROPBOX_API}/files/list_folder/continue`,
      answer: () => json({ entries: [], cursor: "c", has_more: false }),
    },
    {
      route: `POST ${DROPBOX_CONTENT}/files/download`,
      answer: (_, request) => {
        const file = nodeAt(argumentOf(request).path);
        return file?.kind === "file" ? binary(file.bytes) : missing();
      },
    },
    {
      route: `POST ${DROPBOX_CONTENT}/files/upload`,
      answer: async (_, request) => {
        // Splits at the last slash: "/Drawings/new.pdf" gives "/Drawings" and "new.pdf". A folder
        // may also be given by id, as in "id:d1/new.pdf", because nodeAt takes both forms.
        const [, place = "", name = ""] = /^(.*)\/([^/]*)$/s.exec(argumentOf(request).path) ?? [];
        const folder = nodeAt(place);
        if (folder?.kind !== "folder") return missing();
        const free = tree.freeName(folder.id, name);
        return json(itemOf(tree.add(folder.id, free, "file", await sentBytes(request))));
      },
    },
  ];
}

// ---- Egnyte

export function egnyteRoutes(plan: Uint8Array): readonly TestRoute[] {
  const api = egnyteAddress("test") + EGNYTE_API_PATH;
  const tree = new TestTree("root");
  // The samples lie one level down, so their paths begin with "/Shared" and the top holds only the
  // two folders added here.
  tree.addSamples(tree.add(tree.root, "Shared", "folder").id, plan);
  tree.add(tree.root, "Private", "folder");
  const itemOf = ({ id, name, stamp, bytes }: TestNode) => ({
    name,
    path: tree.path(id),
    size: bytes.length,
    last_modified: new Date(stamp).toUTCString(),
  });
  const missing = (what: string): HttpAnswer => json({ errorMessage: `${what} not found` }, 404);
  return [
    {
      route: `GET ${api}/fs/{path*}`,
      answer: ({ path = "" }) => {
        const folder = tree.byPath(path);
        if (folder?.kind !== "folder") return missing("Folder");
        const inside = tree.children(folder.id);
        const some = (kind: TestNode["kind"]) => inside.filter((one) => one.kind === kind).map(itemOf);
        return json({ folders: some("folder"), files: some("file") });
      },
    },
    {
      route: `GET ${api}/fs-content/{path*}`,
      answer: ({ path = "" }) => {
        const file = tree.byPath(path);
        return file?.kind === "file" ? binary(file.bytes) : missing("File");
      },
    },
    {
      route: `POST ${api}/fs-content/{path*}`,
      answer: async ({ path = "" }, request) => {
        // The path comes as it was sent, so "Shared/Drawings/new%20plan.pdf" splits into a folder,
        // which byPath decodes, and "new%20plan.pdf", which is decoded below before it is stored.
        const [, place = "", name = ""] = /^(.*)\/([^/]*)$/s.exec(path) ?? [];
        const folder = tree.byPath(place);
        if (folder?.kind !== "folder") return missing("Folder");
        return json(itemOf(tree.add(folder.id, decodeURIComponent(name), "file", await sentBytes(request))), 201);
      },
    },
  ];
}

// ---- Procore

const PROCORE_DOWNLOADS = "https://downloads.procore.example";

export function procoreRoutes(plan: Uint8Array): readonly TestRoute[] {
  const tree = new TestTree("root");
  tree.addSamples(tree.root, plan);
  const itemOf = ({ id, name, stamp, bytes }: TestNode) => ({
    id: Number(id.slice(1)),
    name,
    updated_at: stamp,
    size: bytes.length,
  });
  const listing = (folder: string) => {
    if (!tree.folder(folder)) return json({ message: "Folder not found" }, 404);
    const some = (kind: TestNode["kind"]) =>
      tree
        .children(folder)
        .filter((one) => one.kind === kind)
        .map(itemOf);
    return json({ folders: some("folder"), files: some("file") });
  };
  return [
    {
      route: `GET ${PROCORE_API}/projects`,
      answer: () =>
        json([
          { id: 101, name: SITE_NAME, active: true },
          { id: 102, name: "Closed job", active: false },
        ]),
    },
    { route: `GET ${PROCORE_API}/folders`, answer: () => listing(tree.root) },
    { route: `GET ${PROCORE_API}/folders/{folder}`, answer: ({ folder }) => listing(`d${folder}`) },
    {
      route: `GET ${PROCORE_API}/files/{file}`,
      answer: ({ file: number }) => {
        const file = tree.file(`f${number}`);
        if (!file) return json({ message: "File not found" }, 404);
        // The download address keeps the full id, letter included, so its route can look the file
        // up as it stands.
        return json({ ...itemOf(file), file_versions: [{ url: `${PROCORE_DOWNLOADS}/${file.id}` }] });
      },
    },
    {
      route: `GET ${PROCORE_DOWNLOADS}/{file}`,
      answer: ({ file = "" }) => binary(tree.file(file)?.bytes ?? new Uint8Array()),
    },
    {
      route: `POST ${PROCORE_API}/files`,
      answer: async (_, request) => {
        const form = sentForm(request);
        const folder = form.get("file[parent_id]");
        // A form without the field means the top folder; "2" means d2.
        const parent = folder === null ? tree.root : `d${folder}`;
        if (!tree.folder(parent)) return json({ message: "Folder not found" }, 404);
        const name = tree.freeName(parent, String(form.get("file[name]")));
        return json(itemOf(tree.add(parent, name, "file", await fileIn(form, "file[data]"))), 201);
      },
    },
  ];
}
