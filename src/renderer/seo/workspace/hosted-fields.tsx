/** What the hosted service does for a project, and what it has to know for that. */

import type { ReactNode } from 'react';
import type { SeoProjectFields } from '#common/seo.ts';
import { Switch, Textarea } from '#renderer/ui/controls.tsx';
import { Field } from '#renderer/ui/field.tsx';
import { SettingsRow } from '#renderer/ui/settings-page.tsx';

export type HostedFields = Pick<
  SeoProjectFields,
  'dataPoolEnabled' | 'outreachEnabled' | 'productDescription' | 'targetAudience'
>;

export const NEW_HOSTED_FIELDS: HostedFields = {
  dataPoolEnabled: true,
  outreachEnabled: false,
  productDescription: null,
  targetAudience: null,
};

type HostedFieldsProps = {
  fields: HostedFields;
  onChange: (change: Partial<HostedFields>) => void;
};

export const HostedSwitches = ({ fields, onChange }: HostedFieldsProps) => (
  <>
    <SettingsRow
      label="Shared results"
      hint="Positions that another member has bought today cost you nothing."
    >
      <Switch
        aria-label="Shared results"
        checked={fields.dataPoolEnabled}
        onCheckedChange={(dataPoolEnabled) => onChange({ dataPoolEnabled })}
      />
    </SettingsRow>
    <SettingsRow label="Link building" hint="Finds pages that could link to you.">
      <Switch
        aria-label="Link building"
        checked={fields.outreachEnabled}
        onCheckedChange={(outreachEnabled) => onChange({ outreachEnabled })}
      />
    </SettingsRow>
  </>
);

export const AboutProduct = ({ fields, onChange }: HostedFieldsProps) => (
  <>
    <TextField
      label="What the product does"
      text={fields.productDescription}
      onChange={(productDescription) => onChange({ productDescription })}
    />
    <TextField
      label="Who it is for"
      text={fields.targetAudience}
      onChange={(targetAudience) => onChange({ targetAudience })}
    />
  </>
);

type TextFieldProps = {
  label: ReactNode;
  text: string | null;
  onChange: (text: string | null) => void;
};

export const TextField = ({ label, text, onChange }: TextFieldProps) => (
  <Field label={label}>
    {(described) => (
      <Textarea
        {...described}
        rows={2}
        value={text ?? ''}
        onChange={(event) => onChange(event.target.value || null)}
      />
    )}
  </Field>
);
