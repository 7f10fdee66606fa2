import { X509Certificate } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { isDeepStrictEqual } from 'node:util';
import { PDFDocument, type PDFRef } from '@cantoo/pdf-lib';
import * as pki from 'pkijs';
import type {
  DocumentTimestamp,
  PdfCertificateEntry,
  PdfSignature,
  PdfSignatureDetails
} from '#contract/signer.ts';
import { certificateFacts, dateTimeText } from './certificate-facts.ts';
import { objectIds } from './object-ids.ts';
import { takeReadersView } from './readers-view.ts';
import { showsTheSame } from './shown-content.ts';
import {
  checkSignature,
  checkTimestamp,
  type CheckedSignature,
  type CheckedTimestamp
} from './signature-check.ts';
import { findSignedRevisions, type SignedRevision } from './signed-revisions.ts';
import { readTrustedIssuers } from './trust.ts';
import { judge, worstOf } from './verdict.ts';

const timestampFormat = 'ETSI.RFC3161';
const signatureFormats = ['ETSI.CAdES.detached', 'adbe.pkcs7.detached'];

export const listPdfDetails = async (path: string) => readSignatures(await readFile(path));

/**
 * The signatures and time-stamps of a PDF with their verdicts. Nobody else judges them. `certificates` is the folder
 * whose part "trusted" holds issuers of one's own.
 */
export async function readSignatures(pdf: Buffer, certificates?: string): Promise<PdfSignatureDetails> {
  const document = await openToRead(pdf);
  const trusted = await readTrustedIssuers(certificates);
  const signatures: PdfSignature[] = [];
  const timestamps: DocumentTimestamp[] = [];

  // From the newest to the oldest: a trusted time-stamp proves that all before it existed at its time, when
  // certificates that have expired since were still good.
  let existedAt = new Date();
  const laterSignatures: PDFRef[] = [];
  for (const revision of findSignedRevisions(document, pdf).reverse()) {
    const { format, covered } = revision;
    if (format === timestampFormat) {
      const stamp = covered && (await checkTimestamp(covered.message, covered.content, trusted, existedAt));
      if (stamp?.isTrusted && stamp.time) existedAt = stamp.time;
      timestamps.unshift(describeTimestamp(stamp));
    } else {
      const isSupported = signatureFormats.includes(format);
      const signature =
        covered && isSupported
          ? await checkSignature(covered.message, covered.content, trusted, existedAt)
          : undefined;
      const isDocumentModified =
        covered !== undefined && !(await showsAsSigned(pdf, covered.end, laterSignatures));
      signatures.unshift({
        ...judge(signature, { isSupported, isDocumentModified }),
        ...describeSignature(revision, signature),
        IsDocumentModified: isDocumentModified
      });
    }
    if (leavesPageAlone(revision)) laterSignatures.push(...revision.widgets);
  }

  return {
    ...(signatures.length && {
      Signatures: signatures,
      OverallStatus: worstOf(signatures.map(({ Status }) => Status))
    }),
    ...(timestamps.length && { Timestamps: timestamps })
  };
}

export async function listPdfCertificates(path: string): Promise<PdfCertificateEntry[]> {
  const { Signatures = [] } = await listPdfDetails(path);
  return Signatures.map(({ Status, SignedDate, Certificate }) => ({
    ...(Certificate ?? unreadable),
    SignedDate,
    Status,
    IsValid: Status !== 'TOTAL-FAILED'
  }));
}

/**
 * Whether a signed PDF got nothing but signatures and time-stamps behind its first `length` bytes. What is added there
 * can change what readers show, or what an earlier signature says that it covers.
 */
export async function addsOnlySignatures(pdf: Buffer, length: number) {
  const revisionsOf = async (content: Buffer) => findSignedRevisions(await openToRead(content), content);
  const known = await revisionsOf(pdf.subarray(0, length));
  const found = await revisionsOf(pdf);
  const isKept = ({ covered }: SignedRevision) =>
    !covered || found.some((revision) => isDeepStrictEqual(revision.covered, covered));
  if (!known.some(({ format }) => format !== timestampFormat) || !known.every(isKept)) return false;

  const added = found.filter(({ covered }) => covered && covered.end > length);
  for (const { format, covered } of added) {
    const check = format === timestampFormat ? checkTimestamp : checkSignature;
    if (!(await check(covered!.message, covered!.content, [], new Date()))?.isIntact) return false;
  }
  const fields = added.filter(leavesPageAlone).flatMap(({ widgets }) => widgets);
  return added.length > 0 && (await showsAsSigned(pdf, length, fields));
}

/** Anybody can get a time-stamp, so one that shows something counts as a change. */
const leavesPageAlone = ({ format, isVisible }: SignedRevision) => format !== timestampFormat || !isVisible;

async function showsAsSigned(pdf: Buffer, end: number, laterSignatures: PDFRef[]) {
  if (pdf.subarray(end).toString('latin1').trim() === '') return true;
  try {
    return showsTheSame(
      await takeReadersView(pdf.subarray(0, end)),
      await takeReadersView(pdf),
      laterSignatures
    );
  } catch {
    // What can't be compared may have been changed.
    return false;
  }
}

// Many protected documents open without a password; only changing them asks for one.
const openToRead = (pdf: Uint8Array) => PDFDocument.load(pdf, { updateMetadata: false, password: '' });

function describeSignature(
  { text, claimedTime, fieldName, pageNumber }: SignedRevision,
  checked?: CheckedSignature
) {
  const facts = checked && certificateFacts(forNode(checked.certificate));
  const signedAt = checked?.stampedAt ?? claimedTime;
  return {
    SignerName: facts?.CN ?? '',
    SignedDate: signedAt ? dateTimeText(signedAt) : '',
    Reason: text('Reason'),
    Location: text('Location'),
    ContactInfo: text('ContactInfo'),
    SignatureFieldName: fieldName,
    PageNumber: pageNumber,
    IsCryptographicallyValid: checked?.isIntact ?? false,
    IsQualified: checked !== undefined && checked.isTrusted && isQualified(checked.certificate),
    IsRevoked: checked?.revocation === 'revoked',
    HasTimestamp: checked?.hasTimestamp ?? false,
    ...(facts && { Certificate: facts })
  };
}

function describeTimestamp(stamp?: CheckedTimestamp): DocumentTimestamp {
  const facts = stamp?.certificate && certificateFacts(forNode(stamp.certificate));
  return {
    Time: stamp?.time ? dateTimeText(stamp.time) : '',
    TSAValidTo: facts?.ValidTo ?? '',
    TSAName: facts?.CN ?? '',
    Status: !stamp?.isIntact ? 'TOTAL-FAILED' : stamp.isTrusted ? 'TOTAL-PASSED' : 'INDETERMINATE'
  };
}

/** What is listed of a signature whose certificate can't be read. */
const unreadable = { CN: '', Subject: '', Issuer: '', SerialNumber: '', ValidFrom: '', ValidTo: '' };

const forNode = (certificate: pki.Certificate) =>
  new X509Certificate(Buffer.from(certificate.toSchema().toBER()));

function isQualified(certificate: pki.Certificate) {
  const statements = certificate.extensions?.find(({ extnID }) => extnID === objectIds.qualifiedStatements)
    ?.parsedValue as pki.QCStatements | undefined;
  return statements?.values.some(({ id }) => id === objectIds.qualifiedCertificate) ?? false;
}
