import type { HostAndPort } from '../../../shared/accounts/session.ts'
import { nameServers } from '../../http/name-lookup.ts'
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
  const resolver = nameServers()
  return (name) => resolver.resolveSrv(name)
}

/** The servers that a domain names in its DNS records. Those that are encrypted from the first byte come first. */
export async function srvServers(domain: string, resolveSrv: ResolveSrv) {
  const [imaps, submissions, submission] = await Promise.all(
    ['_imaps', '_submissions', '_submission'].map((service) => recordsOf(`${service}._tcp.${domain}`, resolveSrv)),
  )
  return { imap: pickSrv(imaps!, [993]), smtp: pickSrv(submissions!, [465]) ?? pickSrv(submission!, [587]) }
}

async function recordsOf(name: string, resolveSrv: ResolveSrv): Promise<SrvRecord[]> {
  const late = AbortSignal.timeout(DNS_TIMEOUT)
  const nothing = new Promise<SrvRecord[]>((resolve) => late.addEventListener('abort', () => resolve([])))
  return Promise.race([resolveSrv(name).catch(() => []), nothing])
}

/** The record that the domain prefers, among those that can be used. */
export function pickSrv(records: SrvRecord[], ports: number[]): HostAndPort | undefined {
  return records
    .map(({ name, ...record }) => ({ ...record, host: cleanHost(name) }))
    .filter(({ host, port }) => isPublicHostName(host) && ports.includes(port))
    .sort((one, other) => one.priority - other.priority || other.weight - one.weight)
    .map(({ host, port }) => ({ host, port }))[0]
}

export function cleanHost(name: unknown): string {
  return typeof name === 'string' ? name.trim().toLowerCase().replace(/\.$/, '') : ''
}
