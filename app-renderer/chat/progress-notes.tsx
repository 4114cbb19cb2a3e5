/*
 * Shows the newest progress notes for about 15 seconds each. Every note runs its own timers
 * through the phases enter, show and leave, then reports its id to the list, which remembers it as
 * expired and stops rendering it.
 */
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import { useRuntimeStore } from '#platform/runtime/react/runtime-hooks.ts';
import type { AgentProgressEntry } from '#platform/runtime/state/store.ts';

const MAX_NOTES = 4;
/**
 * The note must be painted once in its `enter` style, or there would be no change for the
 * transition to animate.
 */
const ENTER_AFTER_MS = 30;
const LEAVE_AFTER_MS = 15_000;
/**
 * Leaves time for the note to fade before it is removed, at 15,450 ms.
 */
const REMOVE_AFTER_MS = LEAVE_AFTER_MS + 450;

/** The agents' latest progress notes, each shown once for a few seconds. */
export function AgentProgressNotes(): ReactNode {
  const recent = useRuntimeStore(record => record.agentProgress).slice(-MAX_NOTES);
  const [expired, setExpired] = useState<ReadonlySet<string>>(new Set());
  // Expired notes are dropped after the cut to four, so an older note never moves up into a freed
  // place.
  const notes = recent.filter(({ id }) => !expired.has(id));
  // The live region stays mounted: screen readers don't announce one that appears together with its text.
  return (
    <div
      aria-live="polite"
      className="pointer-events-none fixed top-[5.5rem] right-2 z-40 flex w-52 -translate-y-full flex-col items-end gap-1"
    >
      {notes.map(note => (
        <AgentProgressNote key={note.id} note={note} onDone={id => setExpired(ids => new Set(ids).add(id))} />
      ))}
    </div>
  );
}

interface AgentProgressNoteProps {
  readonly note: AgentProgressEntry;
  readonly onDone: (id: string) => void;
}

const PHASES = { enter: 'translate-y-1 opacity-0', show: '', leave: '-translate-y-2 opacity-0' };

function AgentProgressNote({ note, onDone }: AgentProgressNoteProps): ReactNode {
  const [phase, setPhase] = useState<keyof typeof PHASES>('enter');
  // Calls the latest `onDone` without making it a dependency. The parent passes a new function on
  // each render, which would otherwise restart the timers each time.
  const done = useEffectEvent(() => onDone(note.id));
  useEffect(() => {
    const timers = [
      setTimeout(() => setPhase('show'), ENTER_AFTER_MS),
      setTimeout(() => setPhase('leave'), LEAVE_AFTER_MS),
      setTimeout(() => done(), REMOVE_AFTER_MS),
    ];
    // A note pushed out by newer ones unmounts early, and its timers must not fire after that.
    return () => timers.forEach(clearTimeout);
  }, []);
  return (
    <div
      className={`max-w-full rounded-md border bg-background/90 px-2 py-1 text-[11px] backdrop-blur transition duration-500 ${PHASES[phase]}`}
    >
      <p className="line-clamp-2">{note.status}</p>
    </div>
  );
}
