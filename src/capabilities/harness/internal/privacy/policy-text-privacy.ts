import type { WorkloadProfile } from '../workload-profile.ts';
import type { ContentRedactor } from './content-redactor.ts';

/** Redacts the texts of a run, if its profile wants that. */
export class PolicyTextPrivacy {
  readonly #redactor: Pick<ContentRedactor, 'text'>;

  constructor(redactor: Pick<ContentRedactor, 'text'>) {
    this.#redactor = redactor;
  }

  async redact(policy: WorkloadProfile['piiPolicy'], value: string): Promise<string> {
    return policy === 'redact' ? this.#redactor.text(value) : value;
  }
}
