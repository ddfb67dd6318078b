import { isNameProblem, type NameFailure, type NameProblem, nameFailure } from '#shared/vault-names';

/** A refusal of the library as the page hears it. */
export function failureOf<Reason extends string>(reason: Reason): Exclude<Reason, NameProblem> | NameFailure {
  return isNameProblem(reason) ? nameFailure(reason) : (reason as Exclude<Reason, NameProblem>);
}
