import { join } from 'node:path';
import { v7 as newId } from 'uuid';
import type { InternalActOrder } from '#pdf-templates/internal-act.ts';
import { dayLength } from '../../core/days.ts';
import { pdf } from '../../core/pdf.ts';
import type { Service } from '../../core/service.ts';
import { factsOf, signSample } from '../../signing/sample-signature.ts';
import { openTestIdentity, prepareTestCertificates } from '../../signing/test-certificates.ts';
import { readSignatures } from './signatures.ts';

/** Whom the company has let sign its archive: the certificates are those with which the desktop signs. */
const signers = [
  { fileName: 'zarko-djukic', position: 'Direktor', number: '2', daysAgo: 380 },
  { fileName: 'milica-scepanovic', position: 'Arhivar', number: '1', daysAgo: 0 }
];

export async function addSampleActs(service: Service, companyId: string, now: string) {
  const { db, files, dataFolder } = service;
  const company = db.one<InternalActOrder['company']>(
    'SELECT name, pib, mb, address, city, zip FROM companies WHERE id = :companyId',
    { companyId }
  )!;
  const certificates = join(dataFolder, 'certificates');
  await prepareTestCertificates(certificates);
  await files.storeDuring(async (store) => {
    for (const { fileName, position, number, daysAgo } of signers) {
      const signer = await openTestIdentity(certificates, fileName);
      const signedAt = new Date(Date.parse(now) - daysAgo * dayLength);
      const { CN: personName, SerialNumber: serialNumber, ValidTo } = factsOf(signer.certificate);
      const act = {
        personName,
        personPosition: position,
        actNumber: `${number}/${signedAt.getFullYear()}`,
        expiryDate: ValidTo.slice(0, 10)
      };
      const drawn = await pdf.generateInternalAct({
        company,
        certificate: { CN: personName, SerialNumber: serialNumber },
        ...act
      });
      const { hash } = await store(await signSample(drawn, signer, signedAt));
      db.transaction(() =>
        db.insert('internal_acts', {
          id: newId(),
          company_id: companyId,
          name: `Odluka ${act.actNumber}, ${personName}`,
          act_number: act.actNumber,
          person_name: personName,
          person_position: position,
          serial_number: serialNumber,
          valid_until: act.expiryDate,
          file_hash: hash,
          created_at: signedAt.toISOString()
        })
      );
    }
  });
  // Else each start with samples would begin with it.
  await readSignatures(service);
}
