export type AuthenticationVerdict = 'verified' | 'failed' | 'unverified'

export interface AuthenticationCheck {
  method: 'spf' | 'dkim' | 'dmarc'
  result: 'pass' | 'fail' | 'softfail' | 'neutral' | 'none' | 'temperror' | 'permerror' | 'policy'
  domain?: string
}

/** What the receiving server found about the sender of a message. */
export interface AuthenticationSummary {
  verdict: AuthenticationVerdict
  server: string
  fromDomain?: string
  checks: AuthenticationCheck[]
}
