export type AuthenticationVerdict = 'verified' | 'failed' | 'unverified'

export interface AuthenticationCheck {
  method: 'spf' | 'dkim' | 'dmarc'
  result: 'pass' | 'fail' | 'softfail' | 'neutral' | 'none' | 'temperror' | 'permerror' | 'policy'
  domain?: string
}

/** The result of the receiving server's checks of the sender. */
export interface AuthenticationSummary {
  verdict: AuthenticationVerdict
  server: string
  fromDomain?: string
  checks: AuthenticationCheck[]
}
