/** The company's own books of the App Store, in dollars. */

import { sumOf } from '#common/figures.ts';
import {
  appStoreCharges,
  type Company,
  type CompanyApp,
  type Country,
  localPrice,
  storeDay,
} from './company.ts';
import { usdRatesOn } from './exchange-rates.ts';

/** What the store has paid for the app in one country that day. */
export function proceedsOn(app: CompanyApp, country: Country, day: string): number {
  const rate = usdRatesOn(day)[country.currency] ?? 1;
  const amounts = app.products.map((product) => {
    const { charged, refunded } = appStoreCharges(app, product, country, day);
    return ((charged - refunded) * localPrice(product, country).proceeds) / rate;
  });
  return sumOf(amounts);
}

export function soldOn({ countries }: Company, app: CompanyApp, day: string) {
  let [downloads, revenue] = [0, 0];
  for (const country of countries) {
    downloads += storeDay(app, country, day).downloads;
    revenue += proceedsOn(app, country, day);
  }
  return { downloads, revenue };
}
