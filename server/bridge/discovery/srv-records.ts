/*
 * Reads the SRV records for IMAP and for sending mail and picks one server for each. The queries
 * run side by side, and a failed or slow one counts as having no records.
 */
import type { HostAndPort } from '../../../shared/accounts/session.ts'
import { createResolver } from '../../http/host-lookup.ts'
import { isPublicHostName } from '../providers/host-names.ts'

export interface SrvRecord {
  name: string
  port: number
  priority: number
  weight: number
}

export type ResolveSrv = (name: string) => Promise<SrvRecord[]>

const DNS_TIMEOUT = 4000

export function systemResolver(): ResolveSrv {
  const resolver = createResolver()
  return (name) => resolver.resolveSrv(name)
}

/** Finds the servers in the DNS records of a domain (RFC 6186). Those with implicit TLS are preferred. */
export async function srvServers(domain: string, resolveSrv: ResolveSrv) {
  const [imaps, submissions, submission] = await Promise.all(
    ['_imaps', '_submissions', '_submission'].map((service) => recordsOf(`${service}._tcp.${domain}`, resolveSrv)),
  )
  // Port 465 wins whenever it has a usable record, whatever priority the records for 587 have.
  return { imap: pickSrv(imaps!, [993]), smtp: pickSrv(submissions!, [465]) ?? pickSrv(submission!, [587]) }
}

async function recordsOf(name: string, resolveSrv: ResolveSrv): Promise<SrvRecord[]> {
  const timeout = AbortSignal.timeout(DNS_TIMEOUT)
  const noRecords = new Promise<SrvRecord[]>((resolve) => timeout.addEventListener('abort', () => resolve([])))
  // Whichever settles first counts. A query still running after four seconds is not cancelled, but
  // its result is ignored.
  return Promise.race([resolveSrv(name).catch(() => []), noRecords])
}

/** Returns the usable record with the highest priority. */
export function pickSrv(records: SrvRecord[], ports: number[]): HostAndPort | undefined {
  // A smaller number means a higher priority. Among equals the larger weight comes first, so the
  // choice is the same each time.
  return records
    .map(({ name, ...record }) => ({ ...record, host: cleanHost(name) }))
    .filter(({ host, port }) => isPublicHostName(host) && ports.includes(port))
    .sort((one, other) => one.priority - other.priority || other.weight - one.weight)
    .map(({ host, port }) => ({ host, port }))[0]
}

export function cleanHost(name: unknown): string {
  return typeof name === 'string' ? name.trim().toLowerCase().replace(/\.$/, '') : ''
}
