/*
 * Answers for a project with two fixed files, along two paths. One leads from hubs over projects,
 * folders and contents to an item's tip, whose storage link leads to a download address; the other
 * posts a job for a model, asks for its manifest until that is ready, and then fetches a sheet.
 * Both end at the same sample drawing. The only state is the count of manifest questions, which
 * belongs to one call of autodeskRoutes.
 */
import { AUTODESK_API } from "../serviceAddresses";
import { SITE_NAME } from "./names";
import { binary, json, type TestRoute } from "./testService";

const HUB = "b.wendlemark";
const PROJECT = "b.harrow-lane";
const FOLDER = "urn:adsk.wipprod:fs.folder:co.files";
const FILES = [
  { id: "urn:adsk.wipprod:dm.lineage:model", name: `${SITE_NAME} MEP.rvt` },
  { id: "urn:adsk.wipprod:dm.lineage:layout", name: "Plant room layout.pdf" },
];
const SHEETS = ["M-101 Ground floor", "M-102 First floor"];
const DOWNLOADS = "https://downloads.autodesk.example";

/** Its models have no sheets until they are asked for, and the first question after that comes too early. */
export function autodeskRoutes(plan: Uint8Array): readonly TestRoute[] {
  // Counts the manifest requests since the last job, by urn. A urn that is absent had no job,
  // which is not the same as a count of 0.
  const questions = new Map<string, number>();
  const modified = "2026-11-02T00:00:00.000Z";
  const derivatives = [
    {
      outputType: "svf2",
      children: [
        ...SHEETS.map((name, index) => ({
          name,
          role: "2d",
          type: "geometry",
          children: [{ role: "pdf-page", mime: "application/pdf", urn: `urn:adsk.viewing:fs.file:sheet${index + 1}` }],
        })),
        {
          name: "{3D}",
          role: "3d",
          type: "geometry",
          children: [{ role: "graphics", mime: "application/autodesk-svf2" }],
        },
      ],
    },
  ];
  const models = `${AUTODESK_API}/modelderivative/v2/designdata`;
  const data = `${AUTODESK_API}/data/v1/projects/{project}`;
  return [
    {
      route: `GET ${AUTODESK_API}/project/v1/hubs`,
      answer: () => json({ data: [{ type: "hubs", id: HUB, attributes: { name: "Wendlemark ACC" } }] }),
    },
    {
      route: `GET ${AUTODESK_API}/project/v1/hubs/{hub}/projects`,
      answer: () => json({ data: [{ type: "projects", id: PROJECT, attributes: { name: SITE_NAME } }] }),
    },
    {
      route: `GET ${AUTODESK_API}/project/v1/hubs/{hub}/projects/{project}/topFolders`,
      answer: () => json({ data: [{ type: "folders", id: FOLDER, attributes: { displayName: "Project Files" } }] }),
    },
    {
      route: `GET ${data}/folders/{folder}/contents`,
      answer: () => {
        const itemOf = ({ id, name }: (typeof FILES)[number]) => {
          return { type: "items", id, attributes: { displayName: name, lastModifiedTime: modified } };
        };
        return json({ data: FILES.map(itemOf) });
      },
    },
    {
      route: `GET ${data}/items/{item}/tip`,
      answer: ({ item = "" }) => {
        // The pattern is greedy, so all up to the last colon goes:
        // "urn:adsk.wipprod:dm.lineage:model" becomes "model", a name that fits one segment of the
        // storage address. Item ids must arrive with their colons encoded, since a segment in a
        // route may not hold a bare one.
        const name = item.replace(/^.*:/, "");
        const href = `${AUTODESK_API}/oss/v2/buckets/test/objects/${name}?scopes=test`;
        const relationships = { storage: { meta: { link: { href } } } };
        return json({ data: { id: `urn:adsk.wipprod:fs.file:vf.${name}?version=1`, relationships } });
      },
    },
    {
      route: `GET ${AUTODESK_API}/oss/v2/buckets/test/objects/{name}/signeds3download`,
      answer: ({ name }) => json({ status: "complete", url: `${DOWNLOADS}/${name}` }),
    },
    { route: `GET ${DOWNLOADS}/{name}`, answer: () => binary(plan) },
    {
      route: `POST ${models}/job`,
      answer: async (_, request) => {
        const { input } = JSON.parse(String(request.body)) as { readonly input: { readonly urn: string } };
        // Posting a job again sets the count back, so the next manifest is "inprogress" once more.
        questions.set(input.urn, 0);
        return json({ result: "created", urn: input.urn });
      },
    },
    {
      route: `GET ${models}/{urn}/manifest`,
      answer: ({ urn = "" }) => {
        const asked = questions.get(urn);
        if (asked === undefined) return json({ diagnostic: "No manifest was found" }, 404);
        // The new count is stored before either answer is given. After a job the first request
        // reads 0 and gets "inprogress", the second reads 1 and gets the derivatives.
        questions.set(urn, asked + 1);
        if (asked === 0) return json({ status: "inprogress", progress: "40% complete" });
        return json({ status: "success", progress: "complete", derivatives });
      },
    },
    {
      route: `GET ${models}/{urn}/manifest/{sheet}/signedcookies`,
      // The sheet's urn has colons, so it is encoded again; otherwise the download route would not
      // match the address.
      answer: ({ sheet = "" }) => json({ url: `${DOWNLOADS}/${encodeURIComponent(sheet)}` }),
    },
  ];
}
