export { bmpPassword, KEY_PURPOSE, type P12KdfOptions, p12Kdf } from "./keyDerivation";
export { Pkcs12Error, type Pkcs12ErrorCode } from "./pkcs12Error";
export { type Pkcs12Contents, readPkcs12 } from "./readPkcs12";
