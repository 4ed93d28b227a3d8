import { useEffect, useState } from 'react'
import type { PublicSession } from '../../../../shared/accounts/session.ts'
import { useStore } from '../../../lib/use-store.ts'
import { currentPushSubscription, disablePush, enablePush, fetchPushStatus, pushSupported } from './push-calls.ts'
import { storePushDisplayPrefs } from './push-display-prefs.ts'
import { type PushDevice, type PushSettings, PushSubscriptionStore } from './push-subscription-store.ts'

const UPDATING = 'Updating alerts while Tavro is closed...'
const ON = 'Alerts while Tavro is closed are on for this browser.'

/** The settings of a mailbox that affect push messages. */
interface PushOptions {
  /** The `pushScope` of the mailbox. Empty until it is computed. */
  scope: string
  prefs: { enabled: boolean; accounts: string[]; previews: boolean; sound: boolean; closed?: boolean }
  permission: NotificationPermission
  /** Whether the session has expired. */
  expired: boolean
  /** Whether the settings are open and need the current status. */
  isSettingsOpen: boolean
}

/** The state of alerts while Tavro is closed, as shown in the settings. */
export interface ClosedAlerts {
  /** Whether both the browser and the server support them. */
  available: boolean
  busy: boolean
  status: string
  error: string
}

/** Keeps the push subscription of a mailbox in line with its settings, and returns its state. */
export function usePushSubscription(session: PublicSession, options: PushOptions): ClosedAlerts {
  const [subscription] = useState(
    () => new PushSubscriptionStore(createDevice(session), toPushSettings(session, options)),
  )
  const settings = JSON.stringify(toPushSettings(session, options))
  useEffect(() => subscription.start(), [subscription])
  // Compared by value, because the session and settings objects are replaced often.
  useEffect(() => subscription.set({ settings: JSON.parse(settings) }), [subscription, settings])
  const { settings: appliedSettings, status, busy, isRetrying, error } = useStore(subscription, (state) => state)
  const isOn = appliedSettings.isWanted && status?.enabled === true
  return { available: status?.available === true, busy, status: busy || isRetrying ? UPDATING : isOn ? ON : '', error }
}

function toPushSettings(
  { accounts }: PublicSession,
  { scope, prefs, permission, expired, isSettingsOpen }: PushOptions,
): PushSettings {
  const { enabled, closed = false, previews, sound } = prefs
  const accountIds = accounts.map(({ id }) => id).filter((id) => prefs.accounts.includes(id))
  const isWanted = closed && enabled && permission === 'granted' && accountIds.length > 0 && !expired
  const choiceKey = JSON.stringify([closed, enabled, prefs.accounts])
  return { scope, expired, isSettingsOpen, isWanted, accounts: accountIds, previews, sound, choiceKey }
}

function createDevice(session: PublicSession): PushDevice {
  return {
    isSubscribed: async () => (await currentPushSubscription()) !== null,
    async status() {
      if (!pushSupported()) return undefined
      const subscription = await currentPushSubscription()
      const status = await fetchPushStatus(session, subscription?.endpoint ?? '')
      return { ...status, enabled: status.enabled && subscription !== null }
    },
    enable: (accounts, publicKey) => enablePush(session, accounts, publicKey),
    disable: () => disablePush(session),
    runExclusively: async (scope, task) => navigator.locks.request(`tavro-push:${scope}`, task),
    async unsubscribe() {
      await (await currentPushSubscription())?.unsubscribe()
    },
    storeDisplayPrefs(scope, prefs) {
      const { connectionId, connectionVersion } = session
      storePushDisplayPrefs(scope, prefs && { ...prefs, connectionId: connectionId || 'default', connectionVersion })
    },
  }
}
