import type { CloudServiceId } from "@app/model/hub/accounts";
import { afterEach, expect, test, vi } from "vitest";
import { makeTestService } from "../test-services/makeTestService";
import { AutodeskConnector } from "./AutodeskConnector";
import { BoxConnector } from "./BoxConnector";
import type { CloudConnector } from "./cloudConnector";
import { DropboxConnector } from "./DropboxConnector";
import { EgnyteConnector } from "./EgnyteConnector";
import { GraphConnector } from "./GraphConnector";
import { bearerHttp, type Http } from "./http";
import { ProcoreConnector } from "./ProcoreConnector";

/**
 * Fixed settings stand in for those that an account would bring. The record is partial, as local
 * folders have no entry, hence the non-null assertions where it is used.
 */
const CONNECTORS: Readonly<Partial<Record<CloudServiceId, (http: Http) => CloudConnector>>> = {
  onedrive: (http) => new GraphConnector("onedrive", http),
  sharepoint: (http) => new GraphConnector("sharepoint", http, "support"),
  box: (http) => new BoxConnector(http),
  dropbox: (http) => new DropboxConnector(http),
  egnyte: (http) => new EgnyteConnector(http, "test"),
  procore: (http) => new ProcoreConnector(http, "7"),
  autodesk: (http) => new AutodeskConnector(http),
};
const PLAN = new TextEncoder().encode("%PDF-1.4 a plan");

afterEach(() => void vi.unstubAllGlobals());

async function testAccount(service: CloudServiceId): Promise<CloudConnector> {
  // Each call makes a new Response, because a body can be read only once. Reading a file is later
  // compared with these same bytes.
  vi.stubGlobal("fetch", async () => new Response(PLAN));
  return CONNECTORS[service]!(await makeTestService(service));
}

/** A service that is made up here. Gives what it was asked, without the address of its API. */
function madeUp(answer: (asked: string, request: Request) => unknown): {
  readonly http: Http;
  readonly asked: string[];
} {
  const asked: string[] = [];
  vi.stubGlobal("fetch", async (input: RequestInfo | URL, init?: RequestInit) => {
    const request = new Request(input, init);
    const { pathname, search } = new URL(request.url);
    const line = `${request.method} ${pathname}${search}`;
    // A request without sign-in is recorded with "-", so a token sent to the wrong place shows up
    // in the expected lines.
    asked.push(`${line} ${request.headers.get("Authorization") ?? "-"}`);
    const value = await answer(line, request);
    // A test can return a whole Response to set status or body; other values are sent as JSON with
    // status 200.
    return value instanceof Response ? value : Response.json(value);
  });
  // The token is constant, so signed requests are recorded with "Bearer secret".
  return { http: bearerHttp(async () => "secret"), asked };
}

/**
 * Walks down by name from the root, listing each level to learn the next id. Without names it
 * gives null, the root itself; a name that isn't there fails the test.
 */
async function enter(connector: CloudConnector, ...names: readonly string[]): Promise<string | null> {
  let folder: string | null = null;
  for (const name of names) folder = (await connector.list(folder)).find((entry) => entry.name === name)!.id;
  return folder;
}

const namesIn = async (connector: CloudConnector, folder: string | null) =>
  (await connector.list(folder)).map(({ name }) => name);

// The second value is the path from the root to the folder that holds the drawings, since some
// services put sites, projects or shared folders above it.
test.each<[CloudServiceId, readonly string[]]>([
  ["onedrive", []],
  ["sharepoint", ["Projects", "Documents"]],
  ["box", []],
  ["dropbox", []],
  ["egnyte", ["Shared"]],
  ["procore", ["Harrow Lane School"]],
])("files of %s are found, read and written, and none is replaced", async (service, top) => {
  const connector = await testAccount(service);
  const start = await enter(connector, ...top);
  expect(await namesIn(connector, start)).toEqual(["Drawings", "Specification.docx"]);
  const drawings = await enter(connector, ...top, "Drawings");
  const [folder, plan] = await connector.list(drawings);
  expect([folder, plan]).toMatchObject([
    { name: "Mechanical", kind: "folder" },
    {
      name: "E-201 Controls schematic.pdf",
      kind: "file",
      size: PLAN.length,
      modified: expect.stringMatching(/^2026-11-0/),
    },
  ]);
  expect(await connector.read(plan!.id)).toEqual(PLAN);

  expect(connector.canWriteAt(drawings)).toBe(true);
  // The accent, the space, # and % all need care in an address or header, so a name that comes
  // back unchanged shows that it was encoded properly.
  const first = await connector.write(drawings, "Étage #2 50%.pdf", Uint8Array.of(1));
  // Differs from the first name only in case, yet counts as taken: the number goes before the
  // extension and the case asked for is kept.
  const second = await connector.write(drawings, "étage #2 50%.PDF", Uint8Array.of(2));
  expect([first.name, second.name]).toEqual(["Étage #2 50%.pdf", "étage #2 50% (2).PDF"]);
  // Reading both back shows that the second write left the first file alone.
  expect([await connector.read(first.id), await connector.read(second.id)]).toEqual(
    [[1], [2]].map((one) => Uint8Array.from(one)),
  );
  expect(await namesIn(connector, drawings)).toContain("étage #2 50% (2).PDF");
});

test("the sheets of a building model are prepared, then fetched", async () => {
  const connector = (await testAccount("autodesk")) as AutodeskConnector;
  const folder = await enter(connector, "Wendlemark ACC", "Harrow Lane School", "Project Files");
  const [model, layout] = await connector.list(folder);
  expect(await connector.read(layout!.id)).toEqual(PLAN);
  const steps: string[] = [];
  // The wait resolves at once, so polling takes no real time.
  const sheetsOf = (id: string, timeout?: number) =>
    connector.revitSheets(
      id,
      (step) => steps.push(step),
      async () => {},
      5,
      timeout,
    );
  expect((await sheetsOf(model!.id)).map(({ name }) => name)).toEqual([
    "M-101 Ground floor.pdf",
    "M-102 First floor.pdf",
  ]);
  expect(steps).toEqual([
    "Preparing the model's sheets",
    "Preparing the model's sheets (40% complete)",
    "Preparing the model's sheets (complete)",
    "Downloading sheet 1 of 2",
    "Downloading sheet 2 of 2",
  ]);
  // A timeout below zero has run out from the start, so the call ends with the message about
  // preparing and does not go on polling.
  await expect(sheetsOf(layout!.id, -1)).rejects.toThrow("still preparing");
});

test("lists come in pages, and no other address gets the person's sign-in", async () => {
  // More files than a list may hold. They are served 1000 at a time from the offset asked for, and
  // the list has to end at 10,000 although the service reports 25,000.
  const files = Array.from({ length: 25_000 }, (_, index) => ({ type: "file", id: `${index}`, name: `${index}.pdf` }));
  const box = madeUp((_, { url }) => {
    const offset = Number(new URL(url).searchParams.get("offset"));
    return { total_count: files.length, entries: files.slice(offset, offset + 1000) };
  });
  expect(await new BoxConnector(box.http).list(null)).toHaveLength(10_000);

  // Changed further down; the answer reads it on each request, so the same connector is later
  // given a link to another host.
  let next = "https://graph.microsoft.com/v1.0/page2";
  const graph = madeUp((asked) => {
    if (asked.endsWith("page2")) return { value: [{ id: "b", name: "b" }] };
    return { value: [{ id: "a", name: "a" }], "@odata.nextLink": next };
  });
  const connector = new GraphConnector("sharepoint", graph.http);
  expect(await namesIn(connector, "drive:d")).toEqual(["a", "b"]);
  next = "https://graph.example/v1.0/page2";
  await expect(connector.list("drive:d")).rejects.toThrow("can't be read");
  // Two requests for the first list and one for the second. The foreign link was refused before
  // anything was sent to it.
  expect(graph.asked).toHaveLength(3);
});

test("a big file goes to Microsoft Graph in slices, without the person's sign-in", async () => {
  const { http, asked } = madeUp(async (line, request) => {
    if (line.includes("createUploadSession")) return { uploadUrl: "https://up.example/1" };
    const range = request.headers.get("Content-Range");
    // Added after the line that madeUp records, so each upload leaves two entries: the request,
    // then its range and size.
    asked.push(`${range} ${(await request.arrayBuffer()).byteLength}`);
    // The first slice is answered with 202, meaning that more is expected, and the last one with
    // the finished file.
    return range?.startsWith("bytes 0-5242879/") ? Response.json({}, { status: 202 }) : { id: "f", name: "Plan 1.pdf" };
  });
  const connector = new GraphConnector("sharepoint", http);
  // 4 MiB, or 4194304 bytes, still goes in a single signed PUT without a Content-Range, which is
  // recorded as "null".
  await connector.write("item:d:i", "Plan.pdf", new Uint8Array(4 * 1024 * 1024));
  // 5 MiB and one byte make 5242881 bytes: one slice of 5242880, from 0 to 5242879, and one of a
  // single byte. The name in the result is the one the service chose, not the one asked for.
  expect(await connector.write("drive:d", "Plan.pdf", new Uint8Array(5 * 1024 * 1024 + 1))).toMatchObject({
    id: "item:d:f",
    name: "Plan 1.pdf",
  });
  const target = "/v1.0/drives/d";
  expect(asked).toEqual([
    `PUT ${target}/items/i:/Plan.pdf:/content?@microsoft.graph.conflictBehavior=rename Bearer secret`,
    "null 4194304",
    `POST ${target}/root:/Plan.pdf:/createUploadSession Bearer secret`,
    "PUT /1 -",
    "bytes 0-5242879/5242881 5242880",
    "PUT /1 -",
    "bytes 5242880-5242880/5242881 1",
  ]);
});

// Each row holds an answer and the sentence it must lead to. The last one is valid JSON without
// entries: it has to fail, because an empty list would tell the person that the folder holds
// nothing.
test.each<[string, unknown, string]>([
  ["an expired sign-in", new Response("<html>", { status: 401 }), "Box: sign-in expired, connect the account again"],
  [
    "too many requests",
    Response.json({ message: "Slow down" }, { status: 429 }),
    "Box: too many requests, try again shortly - Slow down",
  ],
  [
    "a fault",
    Response.json({ error: { message: "x".repeat(200) } }, { status: 500 }),
    `Box: request failed (500) - ${"x".repeat(160)}`,
  ],
  ["no JSON", new Response("<html>"), "Box gave an answer that can't be read. Try again."],
  ["half an answer", { total_count: 3 }, "Box gave an answer that can't be read. Try again."],
])("%s is told, and no folder looks empty", async (_, answer, message) => {
  const { http } = madeUp(() => answer);
  await expect(new BoxConnector(http).list(null)).rejects.toThrow(message);
});

test("an answer that breaks off, and none at all, are told", async () => {
  // The status and headers arrive and only the body fails, which is a different path from the
  // fetch below that never gets an answer.
  const brokenOff = new ReadableStream({
    pull(controller) {
      controller.error(new TypeError("terminated"));
    },
  });
  const broken = madeUp(() => new Response(brokenOff));
  await expect(new BoxConnector(broken.http).read("1")).rejects.toThrow("The connection to api.box.com broke off.");
  const silent = madeUp(() => Promise.reject(new TypeError("Failed to fetch")));
  await expect(new BoxConnector(silent.http).read("1")).rejects.toThrow("api.box.com is not answering.");
});

// Addresses resolve ".." before they are sent, so such an id could turn a request for a folder
// into one for something else under the same sign-in.
test.each<[CloudServiceId, string]>([
  ["onedrive", "item:..:.."],
  ["onedrive", "../me/messages"],
  ["egnyte", "/Shared/../../userinfo"],
  ["box", ".."],
  ["procore", "folder:1:.."],
  ["autodesk", "folder:..:.."],
])("a link to %s can't lead to another path of the service: %s", async (service, id) => {
  const { http, asked } = madeUp(() => ({}));
  await expect(CONNECTORS[service]!(http).list(id)).rejects.toThrow();
  // Failing is not enough: the id must be refused before a request goes out.
  expect(asked).toEqual([]);
});
