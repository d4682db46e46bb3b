import type { Shot } from '#common/studio-graph.ts';
import { TextField } from '#renderer/ui/field.tsx';
import { LinesField } from '../../lines-field.tsx';
import { ToggleRow } from '../fields.tsx';

/** The parts of a scene that photos and clips keep word for word. */
export function ShotFields({ shot, onChange }: { shot: Shot; onChange: (shot: Shot) => void }) {
  const { location = {}, productPlacement = {} } = shot;
  const change = (changes: Shot) => onChange({ ...shot, ...changes });
  const place = (changes: Shot['location']) => change({ location: { ...location, ...changes } });
  const product = (changes: Shot['productPlacement']) =>
    change({ productPlacement: { ...productPlacement, ...changes } });
  return (
    <div className="grid gap-3">
      <p className="text-label text-muted">
        Structured shot — kept exactly across generations. The text above is extra direction.
      </p>
      <TextField
        label="Action"
        hint="One thing that happens in the frame."
        placeholder="turns from the laptop to the camera"
        value={shot.action}
        onChange={(action) => change({ action })}
      />
      <TextField
        label="Wardrobe"
        hint="Empty = the creator's usual outfit."
        placeholder="oversized grey hoodie, sleeves pushed up"
        value={shot.wardrobe}
        onChange={(wardrobe) => change({ wardrobe })}
      />
      <div className="grid grid-cols-2 gap-3">
        <TextField
          label="Room"
          placeholder="small home office"
          value={location.room}
          onChange={(room) => place({ room })}
        />
        <TextField
          label="Light"
          placeholder="window light from the left"
          value={location.light}
          onChange={(light) => place({ light })}
        />
      </div>
      <TextField
        label="Room details"
        hint="Something slightly off reads as real."
        placeholder="plants on a shelf, a mug with a pen in it"
        value={location.details}
        onChange={(details) => place({ details })}
      />
      <ToggleRow
        label="App or product in frame"
        checked={productPlacement.visible ?? false}
        onChange={(visible) => product({ visible })}
      />
      {productPlacement.visible && (
        <div className="grid grid-cols-2 gap-3">
          <TextField
            label="Where"
            placeholder="phone screen facing camera"
            value={productPlacement.placement}
            onChange={(placement) => product({ placement })}
          />
          <TextField
            label="Size in frame"
            placeholder="a fifth of the frame"
            value={productPlacement.sizeInFrame}
            onChange={(sizeInFrame) => product({ sizeInFrame })}
          />
        </div>
      )}
      <MotionBeatsField
        beats={shot.motionBeats}
        onChange={(motionBeats) => change({ motionBeats })}
      />
    </div>
  );
}

const BEATS_PLACEHOLDER = [
  '0-2s: leans into the camera',
  '2-4s: picks the phone up',
  '4-6s: holds it next to their cheek',
].join('\n');

type MotionBeatsFieldProps = {
  beats: readonly string[] | undefined;
  onChange: (beats: string[]) => void;
};

export const MotionBeatsField = ({ beats, onChange }: MotionBeatsFieldProps) => (
  <LinesField
    label="Motion beats"
    hint="For clips only. Short shots with one action drift least."
    rows={3}
    placeholder={BEATS_PLACEHOLDER}
    value={beats}
    onChange={onChange}
  />
);
