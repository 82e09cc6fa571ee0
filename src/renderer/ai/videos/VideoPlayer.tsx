import { Maximize, Pause, Play, Volume2, VolumeX } from 'lucide-react';
import { type CSSProperties, type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { turnedBox } from '../../board/nodes/picture/pictureOf.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import styles from './VideoPlayer.module.css';

interface VideoPlayerProps {
  assets: ReadableAssets;
  assetId: string;
  name: string;
  /** Shown until the first frame is ready. */
  poster?: ReactNode;
  /** The zoom of the board. The controls are scaled in the opposite direction, so that they keep their size. */
  zoom?: number;
  /** Keeps the controls visible. On a board, hovering is not enough, because the board captures the pointer. */
  hasControls?: boolean;
  /** The position of the video in the player. Without it, the whole video is shown as large as possible. */
  box?: ReturnType<typeof turnedBox>;
}

/** Clients open boards on iPhones, which can show nothing but a video in full screen. */
type IphoneVideo = HTMLVideoElement & { webkitEnterFullscreen?: () => void };

/** Plays a stored video automatically, muted and in a loop. */
export function VideoPlayer({ assets, assetId, name, poster, zoom = 1, hasControls = false, box }: VideoPlayerProps) {
  const { t } = useTranslation('video');
  const [address] = useLoaded(() => addressOf(assets, assetId));
  const frame = useRef<HTMLDivElement>(null);
  const video = useRef<HTMLVideoElement>(null);
  const [isPlaying, setPlaying] = useState(false);
  const [isMuted, setMuted] = useState(true);
  const [hasFailed, setFailed] = useState(false);
  const toggle = () => {
    // Ignore rejections: pausing at once also causes one, and `onError` reports videos that can't be played.
    if (video.current?.paused) void video.current.play().catch(() => {});
    else video.current?.pause();
  };
  return (
    <div
      ref={frame}
      className={styles.player}
      data-controls={hasControls || !isPlaying || undefined}
      data-video={assetId}
    >
      {poster}
      {address.status === 'ready' && (
        <video
          ref={video}
          style={box && boxStyle(box)}
          data-placed={box !== undefined || undefined}
          src={address.value}
          aria-label={name}
          autoPlay
          loop
          muted={isMuted}
          playsInline
          disablePictureInPicture
          onPlay={() => setPlaying(true)}
          onPause={() => setPlaying(false)}
          onError={() => setFailed(true)}
        />
      )}
      {(hasFailed || address.status === 'failed') && <p role="alert">{t('player.failed')}</p>}
      <div className={`nodrag nopan ${styles.bar}`} data-own-pointer style={{ '--zoom': zoom } as CSSProperties}>
        <BarButton icon={isPlaying ? Pause : Play} label={t(isPlaying ? 'player.pause' : 'player.play')} run={toggle} />
        <Position video={video} label={t('player.position')} />
        <BarButton
          icon={isMuted ? VolumeX : Volume2}
          label={t(isMuted ? 'player.unmute' : 'player.mute')}
          run={() => setMuted(!isMuted)}
        />
        <BarButton
          icon={Maximize}
          label={t('player.fullScreen')}
          run={() => {
            if (document.fullscreenElement) void document.exitFullscreen();
            else if (document.fullscreenEnabled) void frame.current?.requestFullscreen();
            else (video.current as IphoneVideo | null)?.webkitEnterFullscreen?.();
          }}
        />
      </div>
    </div>
  );
}

function boxStyle({ width, height, transform }: ReturnType<typeof turnedBox>) {
  return {
    '--box-width': `${width}px`,
    '--box-height': `${height}px`,
    '--box-transform': transform ?? 'translate(-50%, -50%)',
  } as CSSProperties;
}

async function addressOf(assets: ReadableAssets, assetId: string): Promise<string> {
  const address = await assets.mediaAddress?.(assetId);
  if (!address) throw new Error('The video has no address.');
  return address;
}

function BarButton({ icon: Icon, label, run }: { icon: typeof Play; label: string; run: () => void }) {
  return (
    <button type="button" aria-label={label} title={label} onClick={run}>
      <Icon size={16} strokeWidth={1.8} aria-hidden />
    </button>
  );
}

const SECOND = 1000;

function Position({ video, label }: { video: React.RefObject<HTMLVideoElement | null>; label: string }) {
  const [time, setTime] = useState({ now: 0, whole: 0 });
  useEffect(() => {
    let request = 0;
    // The browser only fires `timeupdate` four times per second, which would make the progress bar jerky.
    const follow = () => {
      const { currentTime = 0, duration = 0 } = video.current ?? {};
      setTime((before) =>
        before.now === currentTime ? before : { now: currentTime, whole: Number.isFinite(duration) ? duration : 0 },
      );
      request = requestAnimationFrame(follow);
    };
    follow();
    return () => cancelAnimationFrame(request);
  }, [video]);
  const { now, whole } = time;
  return (
    <>
      <input
        type="range"
        aria-label={label}
        aria-valuetext={`${clock(now)} / ${clock(whole)}`}
        min={0}
        max={Math.round(whole * SECOND)}
        value={Math.round(now * SECOND)}
        onChange={({ currentTarget }) => {
          if (video.current) video.current.currentTime = Number(currentTarget.value) / SECOND;
        }}
      />
      <span>{clock(now)}</span>
    </>
  );
}

function clock(seconds: number): string {
  const whole = Math.floor(seconds);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}
