// The core's tables come first: others refer to them.
import { Service } from './core/service.ts';
import './account/handlers.ts';
import './accountant/handlers.ts';
import './api-keys/handlers.ts';
import './archive/handlers.ts';
import './asset-assurance/handlers.ts';
import './assistants/handlers.ts';
import './audit/handlers.ts';
import './automations/handlers.ts';
import './bank-accounts/handlers.ts';
import './biznisoft/handlers.ts';
import './calendar/handlers.ts';
import './company-settings/handlers.ts';
import './company/handlers.ts';
import './currency-rates/handlers.ts';
import './data-export/handlers.ts';
import './despatch/handlers.ts';
import './drive/handlers.ts';
import './email/google-contacts.ts';
import './email/handlers.ts';
import './exchange/handlers.ts';
import './first-steps/handlers.ts';
import './fiscal-receipts/handlers.ts';
import './home/handlers.ts';
import './integration-workflows/handlers.ts';
import './inventory/handlers.ts';
import './invoice-style/handlers.ts';
import './invoices/handlers.ts';
import './jobs/handlers.ts';
import './microsoft365/handlers.ts';
import './notes/handlers.ts';
import './notifications/handlers.ts';
import './numbering/handlers.ts';
import './office/handlers.ts';
import './operator/administration/handlers.ts';
import './operator/benchmarks/handlers.ts';
import './operator/operations/handlers.ts';
import './operator/reports/handlers.ts';
import './operator/sales/handlers.ts';
import './operator/search-index/handlers.ts';
import './operator/versions/handlers.ts';
import './partners/handlers.ts';
import './payables/handlers.ts';
import './people/handlers.ts';
import './peppol/handlers.ts';
import './purchases/handlers.ts';
import './reference/handlers.ts';
import './registers/handlers.ts';
import './sap/handlers.ts';
import './sellables/handlers.ts';
import './share/handlers.ts';
import './signing/handlers.ts';
import './spending/handlers.ts';
import './webhooks/handlers.ts';
import './workspace/handlers.ts';
import { addSampleInvitation } from './account/samples.ts';
import { outboxPath } from './core/outbox.ts';
import { createServer, type ServerSettings } from './core/server.ts';
import { refuseSvg } from './core/svg.ts';
import { addSamples } from './samples.ts';

export type StartSettings = Omit<ServerSettings, 'service'> & {
  dataFolder: string;
  /** 0 takes any free port. */
  port: number;
  samples: boolean;
  samplePassword?: string;
  /** Where a development server stands in front and serves the page. */
  pagePort?: number;
};

/** Starts the service on this machine's own address and answers where it is. */
export async function startService({
  dataFolder,
  port,
  samples,
  samplePassword,
  pagePort,
  ...settings
}: StartSettings) {
  const service = new Service(dataFolder);
  const isFilled = samples && (await addSamples(service, samplePassword));
  refuseSvg();
  const server = await createServer({ service, ...settings });
  // Whoever comes with thousands of others waits; beyond the usual 511 he would have to try again.
  const address = await server.listen({ host: '127.0.0.1', port, backlog: 4096 });
  service.port = Number(new URL(address).port);
  service.pagePort = pagePort ?? service.port;
  if (isFilled) addSampleInvitation(service);
  service.resume();
  return {
    address,
    /** Where the mail lies that this service would have sent. */
    outbox: address + outboxPath(service.db),
    service,
    async stop() {
      await server.close();
      service.close();
    }
  };
}
