import { useEffect, useState } from 'react'
import type { PublicSession } from '../../../../shared/accounts/session.ts'
import { useStore } from '../../../lib/use-store.ts'
import { currentPushSubscription, disablePush, enablePush, fetchPushStatus, pushSupported } from './push-calls.ts'
import { storePushDisplayPrefs } from './push-display-prefs.ts'
import { type PushDevice, PushSubscriptionStore, type PushWish } from './push-subscription-store.ts'

const UPDATING = 'Updating alerts while Tavro is closed...'
const ON = 'Alerts while Tavro is closed are on for this browser.'

/** What the user has chosen about a mailbox, as far as it concerns these alerts. */
interface PushChoice {
  /** The `pushScope` of the mailbox; empty until it is known. */
  scope: string
  prefs: { enabled: boolean; accounts: string[]; previews: boolean; sound: boolean; closed?: boolean }
  permission: NotificationPermission
  /** The sign-in has ended. */
  lapsed: boolean
  /** The settings can be seen: they should tell what the server knows by now. */
  shown: boolean
}

/** What the settings say of the alerts that come while Tavro is closed. */
export interface ClosedAlerts {
  /** Both this browser and the server can do it. */
  available: boolean
  busy: boolean
  status: string
  error: string
}

/** Keeps this browser subscribed for a mailbox just as its user wishes, and tells how that goes. */
export function usePushSubscription(session: PublicSession, choice: PushChoice): ClosedAlerts {
  const [subscription] = useState(() => new PushSubscriptionStore(deviceOf(session), wishOf(session, choice)))
  const wish = JSON.stringify(wishOf(session, choice))
  useEffect(() => subscription.start(), [subscription])
  // Sessions and preferences are often told anew, mostly with the same content.
  useEffect(() => subscription.set({ wish: JSON.parse(wish) }), [subscription, wish])
  const { wish: followed, status, busy, waiting, error } = useStore(subscription, (state) => state)
  const isOn = followed.wanted && status?.enabled === true
  return { available: status?.available === true, busy, status: busy || waiting ? UPDATING : isOn ? ON : '', error }
}

function wishOf({ accounts }: PublicSession, { scope, prefs, permission, lapsed, shown }: PushChoice): PushWish {
  const { enabled, closed = false, previews, sound } = prefs
  const own = accounts.map(({ id }) => id).filter((id) => prefs.accounts.includes(id))
  const wanted = closed && enabled && permission === 'granted' && own.length > 0 && !lapsed
  const chosen = JSON.stringify([closed, enabled, prefs.accounts])
  return { scope, lapsed, shown, wanted, accounts: own, previews, sound, chosen }
}

function deviceOf(session: PublicSession): PushDevice {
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
    alone: async (scope, work) => navigator.locks.request(`tavro-push:${scope}`, work),
    async forget() {
      await (await currentPushSubscription())?.unsubscribe()
    },
    display(scope, prefs) {
      const { connectionId, connectionVersion } = session
      storePushDisplayPrefs(scope, prefs && { ...prefs, connectionId: connectionId || 'default', connectionVersion })
    },
  }
}
