import type { ConfigurationContent, PortfolioConfiguration } from '#contract/assurance-settings.ts';
import { stableStringify } from '#core/format.ts';
import { Operation } from '#core/operation.ts';
import { assetAssuranceClient as client, operationKey } from '../client.ts';

type Sent = { configuration: ConfigurationContent; expected_revision: number };

/** What of it can be changed. */
export const contentOf = ({
  legal_entities,
  document_types
}: PortfolioConfiguration): ConfigurationContent => ({
  legal_entities,
  document_types
});

/** Saves a portfolio's configuration and puts it in force, which are two steps: the second one may fail alone. */
export class ConfigurationWriter {
  readonly #portfolioId: string;
  readonly #storing = new Operation<Sent>();
  readonly #publishing = new Operation<{ expected_revision: number }>();

  constructor(portfolioId: string) {
    this.#portfolioId = portfolioId;
  }

  /** `adopt` hears of the result of each step. What is stored already, and waits, is only put in force. */
  async save(
    known: PortfolioConfiguration,
    configuration: ConfigurationContent,
    adopt: (saved: PortfolioConfiguration) => void
  ) {
    let latest = known;
    if (!latest.draft || stableStringify(configuration) !== stableStringify(contentOf(latest))) {
      latest = await this.#storing.send(
        { configuration, expected_revision: latest.revision },
        this.#store,
        // An earlier try had arrived after all: what was typed since comes upon it.
        (first) =>
          this.#store({ configuration, expected_revision: first.revision }, operationKey('configuration'))
      );
      adopt(latest);
    }
    const published = await this.#publishing.send(
      { expected_revision: latest.draft!.revision },
      (sent, key) => client.publishPortfolioConfiguration(this.#portfolioId, { ...sent, operation_id: key })
    );
    adopt(published);
  }

  readonly #store = (sent: Sent, key: string) =>
    client.savePortfolioConfiguration(this.#portfolioId, { ...sent, operation_id: key });
}
