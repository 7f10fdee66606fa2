/**
 * What the host and its program `signer` say to each other. The command is the first argument, with or
 * without leading dashes. The two commands that only read a PDF take its path as the second argument; all
 * others read one JSON record from standard input (`SignerInput`), because other programs of the same user
 * can read arguments. The answer is one JSON value on standard output. When a list can't be given there is
 * none, the reason stands on standard error and the exit code is 1. "--use-trusted-list" after a path is
 * accepted and changes nothing: a signature has one verdict, and the list counts for all of them.
 */
export const signerCommands = {
  listCertificates: 'list-certificates',
  listPdfCertificates: 'list-pdf-certificates',
  listPdfDetails: 'list-pdf-details',
  signFile: 'sign-file',
  reTimestamp: 're-timestamp',
  reTimestampBatch: 're-timestamp-batch'
} as const;

/** The host must end standard input; an empty one counts as an empty record. */
export type SignerInput = {
  'list-certificates': { passwords?: CertificatePasswords };
  'sign-file': { request: SignFileRequest; relay: TimestampRelay; passwords?: CertificatePasswords };
  're-timestamp': { inputPath: string; outputPath?: string | null; relay: TimestampRelay };
  're-timestamp-batch': { filePaths: string[]; relay: TimestampRelay };
};

/** By the names of the certificate files. */
export type CertificatePasswords = Record<string, string>;

export type SignerAnswer = {
  'list-certificates': SigningCertificate[];
  'list-pdf-certificates': PdfCertificateEntry[];
  'list-pdf-details': PdfSignatureDetails;
  'sign-file': SignFileResult;
  're-timestamp': RetimestampResult;
  're-timestamp-batch': RetimestampBatchResult;
};

/** Address, access token and refresh token; empty when no relay is wanted, null when no session can carry it. */
export type TimestampRelay = [address: string, accessToken: string, refreshToken: string] | [] | null;

/** Date and time as the clock on this machine shows them, followed by the offset: 2027-03-01T10:20:30+01:00. */
export type DateTimeText = string;

/** "TOTAL-PASSED" also asks for a trusted issuer and an unchanged document, not for sound mathematics alone. */
export type SignatureVerdict = 'TOTAL-PASSED' | 'INDETERMINATE' | 'TOTAL-FAILED';

export type SigningCertificate = {
  /** The name of a certificate file that opens only with a password; all else is empty then. */
  LockedFile?: string;
  /** SHA-1 of the certificate in upper-case hex. */
  Thumbprint: string;
  SerialNumber: string;
  CN: string;
  /** Empty for a certificate that names no organisation. */
  Organization: string;
  Subject: string;
  Issuer: string;
  ValidFrom: DateTimeText;
  ValidTo: DateTimeText;
};

export type SignFileRequest = {
  addSuffix: true;
  /** The certificate's `Thumbprint`, or its `SerialNumber`. */
  thumbprint: string;
  input: string;
  /** Path of a PNG or JPEG picture for the visible signature; empty for none. */
  signature?: string;
  company: string;
  pib: string;
  owner: string;
  address: string;
  reason: string;
  /** The box in points, measured from the top-left corner of the page as it is shown; without a size nothing shows. */
  x: number;
  y: number;
  width: number;
  height: number;
  /** Counted from 1. */
  page: number;
  longTerm: boolean;
};

export type SigningErrorCode =
  | 'TSA_UNREACHABLE'
  | 'TSA_INVALID_RESPONSE'
  | 'TSA_RELAY_SESSION_UNAVAILABLE'
  | 'SIGN_APPEARANCE_FAILED'
  | 'SIGN_SAVE_FAILED'
  | 'SIGN_FAILED';

export type SigningStage = 'input' | 'certificate' | 'appearance' | 'signature' | 'timestamp' | 'save';

export type SignFileResult = {
  Success: boolean;
  /** The signed copy, beside the input. */
  Output: string;
  Message: string;
  ErrorCode: SigningErrorCode | '';
  Stage: SigningStage | '';
};

export type RetimestampResult = {
  Success: boolean;
  Path: string;
  Message: string;
  /** Only of a failure. */
  ErrorCode?: SigningErrorCode;
};

/** `Success` only when every file was renewed; `Results` stand in the order of the request. */
export type RetimestampBatchResult = {
  Success: boolean;
  Message: string;
  Results?: (RetimestampResult & { Input: string })[];
};

/** One for each signature of a PDF. */
export type PdfCertificateEntry = {
  CN: string;
  Subject: string;
  Issuer: string;
  SerialNumber: string;
  ValidFrom: DateTimeText;
  ValidTo: DateTimeText;
  SignedDate: DateTimeText;
  /** False only when the verdict is "TOTAL-FAILED". */
  IsValid: boolean;
  Status: SignatureVerdict;
};

export type PdfSignatureDetails = {
  /** Absent when the file carries no signature. */
  Signatures?: PdfSignature[];
  /** The worst verdict of the signatures. */
  OverallStatus?: SignatureVerdict;
  /** The document's own time-stamps; those inside signatures show as `HasTimestamp`. */
  Timestamps?: DocumentTimestamp[];
};

export type PdfSignature = {
  Status: SignatureVerdict;
  StatusReason?: string;
  SignerName: string;
  SignedDate: DateTimeText;
  Reason: string;
  Location: string;
  ContactInfo: string;
  SignatureFieldName: string;
  /** Counted from 1; 0 when the signature's field stands on no page. */
  PageNumber: number;
  IsCryptographicallyValid: boolean;
  /** The certificate is a qualified one and leads to a trusted issuer. */
  IsQualified: boolean;
  IsRevoked: boolean;
  HasTimestamp: boolean;
  /** Something other than further signatures and time-stamps was changed after this signature. */
  IsDocumentModified: boolean;
  Certificate?: {
    CN: string;
    Subject: string;
    Issuer: string;
    SerialNumber: string;
    ValidFrom: DateTimeText;
    ValidTo: DateTimeText;
  };
};

export type DocumentTimestamp = {
  Time: DateTimeText;
  /** Until when the time-stamp can be validated: the end of its authority's certificate. */
  TSAValidTo: DateTimeText;
  TSAName: string;
  Status: SignatureVerdict;
};
