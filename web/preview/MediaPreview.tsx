/*
 * Plays an audio or video file with the browser's own controls, and replaces the player with an
 * alert if it can't be played. Failure is noticed in two ways, by the error event and by a timer
 * that polls the element, and both set the same state.
 */
import { useEffect, useRef, useState } from 'react'
import { Alert } from '../ui/Alert.tsx'

/**
 * Together these give the player five seconds: 20 checks, 250 ms apart.
 */
const CHECK_INTERVAL_MS = 250
const MAX_CHECKS = 20

interface MediaPreviewProps {
  kind: 'audio' | 'video'
  name: string
  url: string
}

export function MediaPreview({ kind, name, url }: MediaPreviewProps) {
  const player = useRef<HTMLMediaElement>(null)
  const [failed, setFailed] = useState(false)

  // Some browsers neither report an error nor load any data.
  useEffect(() => {
    let checks = 0
    const timer = setInterval(() => {
      const media = player.current
      // A `readyState` above 0 means that at least the metadata has arrived. The ref is null once
      // the alert has replaced the player, so the timer also ends after an error event.
      if (!media || media.readyState > 0) clearInterval(timer)
      else if (media.error || media.networkState === HTMLMediaElement.NETWORK_NO_SOURCE || ++checks >= MAX_CHECKS) {
        clearInterval(timer)
        setFailed(true)
      }
    }, CHECK_INTERVAL_MS)
    return () => clearInterval(timer)
  }, [])

  if (failed) return <Alert>This {kind} format could not be played. Download it to open in another app.</Alert>
  const shared = { src: url, controls: true, preload: 'auto', onError: () => setFailed(true) }
  return kind === 'audio' ? (
    <audio {...shared} ref={player as React.Ref<HTMLAudioElement>} aria-label={`Audio preview: ${name}`} />
  ) : (
    <video {...shared} ref={player as React.Ref<HTMLVideoElement>} playsInline aria-label={`Video preview: ${name}`} />
  )
}
