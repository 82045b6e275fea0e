/*
 * Exercises the store of digital IDs on a real folder, with a fake host whose key store can be
 * switched off or made to fail. Opening a second store on the same folder plays a restart: it sees
 * only what reached the file. The tests follow an ID from its addition to its removal, then cover
 * refused input, a key store that comes and goes, damaged files and failed writes.
 */
import { verify, X509Certificate } from "node:crypto";
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { makeTestId } from "@quorvel/forms/digital/keys/test-ids/makeTestId";
import { afterEach, beforeEach, expect, test } from "vitest";
import { readIdFile } from "../../../signer/readIdFile";
import { FakeHost } from "../../platform/fakeHost";
import { DigitalIdStore } from "./digitalIdStore";

let folder = "";
let host: FakeHost;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "quorvel-ids-"));
  host = new FakeHost(folder);
});
afterEach(() => rm(folder, { recursive: true }));

/**
 * The stores of one test share the host's secrets, so a later one can open what an earlier one
 * sealed.
 */
const openStore = () => new DigitalIdStore(folder, host.secrets, readIdFile);
const [ada, ben] = await Promise.all(["Ada", "Ben"].map((name) => makeTestId(name, "secret")));
const file = () => join(folder, "digital-ids.json");
const names = async (store: DigitalIdStore) => (await store.list()).ids.map(({ subject }) => subject.split(" ")[0]);

test("an ID is kept sealed, signs after a restart, and is gone when it is removed", async () => {
  const store = openStore();
  const added = await store.add(ada!.p12, "secret");
  if (!added.ok) expect.fail(added.error);
  expect(await store.add(ada!.p12, "secret")).toMatchObject({ error: "This digital ID is already in the list." });
  expect((await stat(file())).mode & 0o777).toBe(0o600);

  const again = openStore();
  expect(await again.list()).toEqual({ ids: [added.id], persistent: true });
  const data = Uint8Array.of(1, 2, 3);
  // Signing by thumbprint here and by id below covers both references that find() accepts.
  const { kind, signature } = await again.sign(added.id.thumbprint, data);
  const certificate = new X509Certificate((await again.find(added.id.id))!.certificate);
  expect([kind, verify("sha256", data, certificate.publicKey, signature)]).toEqual(["rsa", true]);
  await expect(again.sign(added.id.id, new Uint8Array())).rejects.toThrow("Nothing to sign");
  // References are matched exactly, so the same id in lower case finds nothing.
  expect(await again.find(added.id.id.toLowerCase())).toBeNull();
  expect([await again.remove(added.id.id), await again.remove(added.id.id)]).toEqual([true, false]);
  await expect(again.sign(added.id.id, data)).rejects.toThrow("no longer in the list");
  expect(await names(openStore())).toEqual([]);
});

test("what is no ID is refused", async () => {
  const store = openStore();
  // A password of 1025 characters is one over the limit and gets the same answer as a wrong one,
  // without the file being opened.
  const refusals: [unknown, unknown, string][] = [
    [ada!.p12, "Secret", "Wrong password, or not a digital ID."],
    [ada!.p12, "x".repeat(1025), "Wrong password, or not a digital ID."],
    [new Uint8Array(), "", "The file is empty."],
    [new Uint8Array(262_145), "", "The file is too large for a digital ID."],
    ["file", "secret", "Not a digital ID."],
  ];
  for (const [bytes, password, error] of refusals) {
    expect(await store.add(bytes, password)).toEqual({ ok: false, error });
  }
});

test("saved IDs outlive a key store that is away for a while", async () => {
  await openStore().add(ada!.p12, "secret");
  host.hasKeyring = false;
  const store = openStore();
  const added = await store.add(ben!.p12, "secret");
  expect(added).toMatchObject({ id: { saved: false } });
  // Ada is missing only because the file can't be opened now. Adding Ben wrote nothing, so her row
  // is untouched.
  expect(await store.list()).toMatchObject({ ids: [{ saved: false }], persistent: false });
  host.hasKeyring = true;
  // The list now reads the file and puts its IDs before those kept in memory.
  expect(await names(store)).toEqual(["Ada", "Ben"]);
  await store.remove(added.ok && added.id.id);
  expect(await names(openStore())).toEqual(["Ada"]);
});

test("a key store that comes back in the middle of an addition loses no saved ID", async () => {
  await openStore().add(ada!.p12, "secret");
  // The first false answers the load at the start of add(), the second #keep, which uses it both
  // for reading and for saving. If it asked again before saving, the next answer, true, would let
  // it write the file without Ada.
  const answers = [false, false];
  host.secrets.isAvailable = async () => answers.shift() ?? true;
  const store = openStore();
  await store.add(ben!.p12, "secret");
  expect([await names(store), await names(openStore())]).toEqual([["Ada", "Ben"], ["Ada"]]);
});

// The first text isn't JSON; the other two are lists whose only row isn't an ID. All three count
// as damaged.
test.each(["{", "[7]", '[{"id":"x"}]'])("a damaged file is set aside and never overwritten: %s", async (text) => {
  await writeFile(file(), text);
  // The first free name is taken, so with `.bad` in use the file goes to `.2.bad`.
  await writeFile(`${file()}.bad`, "older");
  const store = openStore();
  expect(await names(store)).toEqual([]);
  // Listing alone leaves the damaged file where it is. It is moved only when a new one is about to
  // be written.
  expect(await readFile(file(), "utf8")).toBe(text);
  await store.add(ada!.p12, "secret");
  expect(await readFile(`${file()}.2.bad`, "utf8")).toBe(text);
  expect(await names(openStore())).toEqual(["Ada"]);
});

test("an ID that can't be written isn't in the list", async () => {
  const store = openStore();
  await store.list();
  host.secrets.seal = () => Promise.reject(new Error("locked"));
  expect(await store.add(ada!.p12, "secret")).toEqual({ ok: false, error: "This digital ID could not be kept." });
  // Sealing comes before both the write and the change of the list, so its failure leaves no trace
  // in either.
  expect([await names(store), await readdir(folder)]).toEqual([[], []]);
});
