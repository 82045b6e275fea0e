/** Envelopes whose keys are agreed on with elliptic curve keys. */
export { EC_CURVES, type EcCurve, type EcdhKey, ecPrivateKey, HKDF_HASH, montgomeryCurve } from "./curves";
export { aesKeyUnwrap, aesKeyWrap, hkdf, wrappingKey } from "./derivation";
export { ECDH_LIMITS, type KeyAgreeEntry, unwrapKeyAgree } from "./unwrapKeyAgree";
