/*
 * Loads the quota on mounting and every ten minutes after that, and draws its first item as a
 * meter, with a warning when space runs out. The settings block and the plain meter each load it
 * through `useQuota`, and show nothing while there is no item.
 */
import { useEffect, useState } from 'react'
import type { QuotaItem } from '../../shared/mail/mail.ts'
import { formatBytes } from '../lib/format-bytes.ts'
import { SettingsBlock } from '../ui/SettingsBlock.tsx'
import { useSource } from '../workspace/use-workspace.ts'
import { useMail } from './use-mail.ts'
import './storage-meter.css'

const REFRESH_INTERVAL_MS = 600_000

const WARNINGS = {
  ok: '',
  warn: 'Almost full. Delete or archive old mail to make room.',
  full: 'Mailbox full. New mail may bounce until you delete or archive messages.',
}

export function StorageSettingsBlock() {
  const item = useQuota()
  if (!item) return null
  return (
    <SettingsBlock title="Storage" scope="server" className="settings-storage">
      <div className="settings-row settings-meter-row">
        <Meter item={item} />
      </div>
    </SettingsBlock>
  )
}

/** Shows how full the mailbox is, if the server reports that. */
export function StorageMeter() {
  const item = useQuota()
  return item ? <Meter item={item} /> : null
}

function Meter({ item }: { item: QuotaItem }) {
  const { resource, scope, used, limit } = item
  // Use above the limit still fills the bar to just 100 percent, while the text shows the real
  // amounts.
  const fraction = Math.min(1, used / limit)
  const percent = Math.round(fraction * 100)
  const title = scope === 'account' ? 'Storage' : 'Shared storage'
  const text =
    resource === 'octets'
      ? `${formatBytes(used)} of ${formatBytes(limit)}`
      : `${used.toLocaleString()} of ${limit.toLocaleString()} messages`
  const state = meterState(item)

  // Any use gets a bar at least 2 percent wide, so that it can be seen: 3 of 1000 draws 2 percent,
  // though the value is 0%.
  return (
    <div className={`storage-meter ${state}`}>
      <p className="storage-meter-label">
        <span>{title}</span>
        <span>{text}</span>
      </p>
      <div
        className="storage-meter-bar"
        role="meter"
        aria-label={`${title} used`}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={percent}
        aria-valuetext={`${text}, ${percent}%`}
      >
        <span style={{ width: `${used > 0 ? Math.max(2, fraction * 100) : 0}%` }} />
      </div>
      {WARNINGS[state] && <p role="status">{WARNINGS[state]}</p>}
    </div>
  )
}

/**
 * Without `warnAt`, the warning starts at 90 percent: of 1000, 899 is ok, 900 warns and 1000 is
 * full. The limit is checked first, so it wins over any `warnAt`.
 */
function meterState({ used, limit, warnAt = limit * 0.9 }: QuotaItem): 'ok' | 'warn' | 'full' {
  if (used >= limit) return 'full'
  return used >= warnAt ? 'warn' : 'ok'
}

function useQuota(): QuotaItem | undefined {
  const quota = useSource().quota
  const accountId = useMail((mail) => mail.mailAccountId)
  const [loaded, setLoaded] = useState<{ accountId: string; quota: typeof quota; item?: QuotaItem }>()

  useEffect(() => {
    if (!quota) return
    const controller = new AbortController()
    const load = async () => {
      // If this fails, the last values stay.
      const response = await quota(controller.signal).catch(() => null)
      // An answer can still arrive after the cleanup, and must not overwrite the values of the
      // next account.
      if (response && !controller.signal.aborted) setLoaded({ accountId, quota, item: response.items[0] })
    }
    load()
    const timer = setInterval(load, REFRESH_INTERVAL_MS)
    return () => {
      controller.abort()
      clearInterval(timer)
    }
  }, [quota, accountId])

  // After a change of account or source, the state holds the old values until the next load ends.
  // They are not shown for the new one.
  return loaded && loaded.quota === quota && loaded.accountId === accountId ? loaded.item : undefined
}
