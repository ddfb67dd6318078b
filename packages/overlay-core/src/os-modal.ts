export interface OsModalRevocationProfile {
  programmaticallyClosable: boolean;
  /** How the program closes the dialog. */
  closeMethodRef: string;
}

export interface OsModalLease {
  osModalId: string;
  resource: string;
  state: 'admitted';
  revocationProfile: OsModalRevocationProfile;
  authorityEpoch: number;
}

export type OsModalAdmission = { ok: true; lease: OsModalLease } | { ok: false; reason: string };

/** A native dialog that the program can't close never enters a flow that a fatal overlay must be able to stop. */
export function admitOsModal(
  osModalId: string,
  resource: string,
  revocationProfile: OsModalRevocationProfile,
  authorityEpoch: number,
  requiresFatalPreemption: boolean,
): OsModalAdmission {
  const { programmaticallyClosable, closeMethodRef } = revocationProfile;
  if (requiresFatalPreemption && !programmaticallyClosable) {
    return {
      ok: false,
      reason: 'OS modal 无可验证 revocationProfile（不可程序化关闭）· 禁入需 fatal 抢占流程（INV-046-19）',
    };
  }
  if (programmaticallyClosable && closeMethodRef === '') {
    return { ok: false, reason: 'revocationProfile 声明可关闭但缺 closeMethodRef（fail-closed）' };
  }
  return { ok: true, lease: { osModalId, resource, state: 'admitted', revocationProfile, authorityEpoch } };
}
