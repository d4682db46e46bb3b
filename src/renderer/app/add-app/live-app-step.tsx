import { useState } from 'react';
import { dedupeUserAppsByProduct } from '#common/products.ts';
import { StoreAppFinder, type StorePlace } from '#renderer/data/store-app-finder.tsx';
import {
  appAlreadyExists,
  liveApp,
  type StoreHit,
  StoreHitRow,
} from '#renderer/data/store-hits.tsx';
import { appTitle, type NewUserApp, type UserApp } from '#renderer/data/user-apps.ts';
import { Button, Label } from '#renderer/ui/controls.tsx';
import { Picker, PickerField } from '#renderer/ui/overlays/picker.tsx';

const NOT_LINKED = 'none';
const NONE = 'None of my apps';

type LiveAppStepProps = {
  existingApps: readonly UserApp[];
  /** The hit that is being added. */
  addingId: string | null;
  onAdd: (app: NewUserApp, hitId: string) => void;
};

export function LiveAppStep({ existingApps, addingId, onAdd }: LiveAppStepProps) {
  const [place, setPlace] = useState<StorePlace>({ platform: 'apple', country: 'us' });
  const [productGroupId, setProductGroupId] = useState(NOT_LINKED);
  const { platform } = place;

  function add(hit: StoreHit) {
    const isLinked = platform === 'google' && productGroupId !== NOT_LINKED;
    const group = isLinked ? productGroupId : undefined;
    onAdd(liveApp(hit, platform, { productGroupId: group }), String(hit.id));
  }

  const rowOf = (hit: StoreHit) => (
    <ResultRow
      key={hit.id}
      hit={hit}
      exists={appAlreadyExists(hit, platform, existingApps)}
      isLinking={addingId === String(hit.id)}
      disabled={addingId !== null}
      onAdd={() => add(hit)}
    />
  );

  return (
    <StoreAppFinder place={place} onPlaceChange={setPlace} rowOf={rowOf}>
      {platform === 'google' && (
        <ProductPicker apps={existingApps} value={productGroupId} onChange={setProductGroupId} />
      )}
    </StoreAppFinder>
  );
}

type ResultRowProps = {
  hit: StoreHit;
  exists: boolean;
  isLinking: boolean;
  disabled: boolean;
  onAdd: () => void;
};

const ResultRow = ({ hit, exists, isLinking, disabled, onAdd }: ResultRowProps) => (
  <StoreHitRow
    hit={hit}
    action={
      <Button
        size="sm"
        variant="outline"
        disabled={exists || disabled}
        isBusy={isLinking && !exists}
        aria-label={exists ? `${hit.title}: added` : `Add ${hit.title}`}
        onClick={onAdd}
      >
        {exists ? 'Added' : isLinking ? 'Adding…' : 'Add'}
      </Button>
    }
  />
);

/** A Google Play build can join the product of an app that is listed already. */
function ProductPicker({
  apps,
  value,
  onChange,
}: {
  apps: readonly UserApp[];
  value: string;
  onChange: (productGroupId: string) => void;
}) {
  const products = dedupeUserAppsByProduct(apps).filter((app) => app.product_group_id);
  if (products.length === 0) return null;
  const chosen = products.find((app) => app.product_group_id === value);
  return (
    <div className="flex items-center gap-2">
      <Label htmlFor="add-app-product">Same product as</Label>
      <Picker
        name="Same product as"
        first={{ value: NOT_LINKED, label: NONE }}
        choices={products.map((app) => ({
          value: app.product_group_id ?? '',
          label: appTitle(app),
          icon: app.app_icon_url,
        }))}
        value={value}
        onChoose={onChange}
      >
        <PickerField id="add-app-product" size="sm">
          {chosen ? appTitle(chosen) : NONE}
        </PickerField>
      </Picker>
    </div>
  );
}
