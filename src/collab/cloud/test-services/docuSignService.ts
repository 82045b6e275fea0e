/*
 * Plays the signing of a document from start to end. Account details lead the caller to one base
 * address, where an envelope is created, sent by opening its sender view, asked for its status and
 * read back as a document. The envelopes are held in one map for each call of docuSignRoutes, and
 * the demo and production sign-in addresses both lead to it.
 */
import { base64ToBytes } from "@quorvel/core/bytes";
import { docuSignAddress } from "../serviceAddresses";
import { binary, json, sentJson, type TestRoute } from "./testService";

const ACCOUNT = "acc-1";
const BASE = "https://docusign.example";

interface TestEnvelope {
  /**
   * Goes from "created" to "sent" to "completed", unless a PUT sets another text.
   */
  status: string;
  changed: string;
  /** How often its status was asked for since it was sent. */
  asked: number;
  readonly document: Uint8Array;
}

/** Everybody has signed when the status is asked for the second time. */
export function docuSignRoutes(): readonly TestRoute[] {
  const envelopes = new Map<string, TestEnvelope>();
  const place = `${BASE}/restapi/v2.1/accounts/${ACCOUNT}/envelopes`;
  const missing = () => json({ message: "ENVELOPE_DOES_NOT_EXIST" }, 404);
  return [
    ...["demo", "production"].map((environment) => ({
      route: `GET ${docuSignAddress(environment)}/oauth/userinfo`,
      answer: () => {
        const account = { account_id: ACCOUNT, account_name: "Wendlemark (test)", is_default: true, base_uri: BASE };
        return json({ accounts: [account] });
      },
    })),
    {
      route: `POST ${place}`,
      answer: async (_, request) => {
        const { documents } = await sentJson(request);
        const [document] = documents as readonly { readonly documentBase64: string }[];
        // Envelopes are never deleted, so the size gives a new id each time: env-1, then env-2.
        const id = `env-${envelopes.size + 1}`;
        const changed = new Date().toISOString();
        // Only the first document is kept, and the list must have one.
        envelopes.set(id, { status: "created", changed, asked: 0, document: base64ToBytes(document!.documentBase64) });
        return json({ envelopeId: id, status: "created" }, 201);
      },
    },
    {
      route: `POST ${place}/{id}/views/sender`,
      answer: ({ id = "" }) => {
        const envelope = envelopes.get(id);
        if (!envelope) return missing();
        // Asking for the view counts as sending; no separate step follows.
        envelope.status = "sent";
        return json({ url: `${BASE}/sender/${id}` }, 201);
      },
    },
    {
      route: `GET ${place}/{id}`,
      answer: ({ id = "" }) => {
        const envelope = envelopes.get(id);
        if (!envelope) return missing();
        // The order of the two tests matters: questions count only while the envelope is "sent".
        // The first raises asked to 1 and still answers "sent", the second raises it to 2 and
        // answers "completed".
        if (envelope.status === "sent" && ++envelope.asked === 2) {
          envelope.status = "completed";
          envelope.changed = "2026-11-17T12:00:00Z";
        }
        return json({ envelopeId: id, status: envelope.status, statusChangedDateTime: envelope.changed });
      },
    },
    {
      route: `PUT ${place}/{id}`,
      answer: async ({ id = "" }, request) => {
        const envelope = envelopes.get(id);
        if (!envelope) return missing();
        if (envelope.status === "completed") return json({ message: "ENVELOPE_CANNOT_VOID_INVALID_STATE" }, 400);
        envelope.status = String((await sentJson(request)).status);
        return json({ envelopeId: id });
      },
    },
    {
      route: `GET ${place}/{id}/documents/combined`,
      answer: ({ id = "" }) => {
        const envelope = envelopes.get(id);
        // Hands back the uploaded bytes unchanged, whatever the status is.
        return envelope ? binary(envelope.document) : missing();
      },
    },
  ];
}
