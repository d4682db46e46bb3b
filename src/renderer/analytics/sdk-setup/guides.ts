/** How the SDK gets into an app, for each kind of app, with the app's own key in the code. */

import type { AnalyticsSdkPlaces } from '#bridge/application.ts';
import { timeZoneNames } from '#common/time-zones.ts';

export type SetupStep = {
  title: string;
  note?: string;
  code: string;
  /** Names what is copied. */
  label: string;
  filename: string;
  language: string;
};

type SetupGuide = { intro: string; steps: SetupStep[] };

export type AppPlatform = 'expo' | 'ios' | 'android' | 'flutter';

const PLATFORMS: readonly { value: AppPlatform; label: string; page: string }[] = [
  { value: 'expo', label: 'React Native · Expo', page: '/docs/analytics-quickstart' },
  { value: 'ios', label: 'iOS · Swift', page: '/docs/analytics-sdk-swift' },
  { value: 'android', label: 'Android · Kotlin', page: '/docs/analytics-sdk-android' },
  { value: 'flutter', label: 'Flutter', page: '/docs/analytics-sdk-flutter' },
];

/** The native ones come from places that must be known. */
export function offeredPlatforms(places: AnalyticsSdkPlaces) {
  const { swiftRepository, mavenRepository, mavenGroup } = places;
  const isMissing: Partial<Record<AppPlatform, boolean>> = {
    ios: !swiftRepository,
    android: !mavenRepository || !mavenGroup,
  };
  return PLATFORMS.filter(({ value }) => !isMissing[value]);
}

const SDK_PACKAGE = '@orvanta/analytics-expo';
const SDK_VERSION = '0.1.0';
const IDENTIFY_NOTE =
  'Pass the RevenueCat or Superwall user id so each purchase finds the install that made it.';

const AFTER_CONFIGURING = 'RevenueCat knows the user once it is configured.';
/** The developer's own, which nobody here knows. */
const REVENUECAT_KEY = '"YOUR_REVENUECAT_KEY"';

type Options = {
  key: string;
  /** Of the owner's server; null for the hosted service. */
  endpoint: string | null;
  places: AnalyticsSdkPlaces;
};

const quoted = (text: string) => JSON.stringify(text);

function expoGuide({ key, endpoint }: Options): SetupGuide {
  const options = [`key: ${quoted(key)}`, ...(endpoint ? [`endpoint: ${quoted(endpoint)}`] : [])];
  return {
    intro: 'One package for iOS and Android. Its config plugin sets up both native projects.',
    steps: [
      {
        title: 'Add the package',
        code: `npx expo install ${SDK_PACKAGE}`,
        label: 'install command',
        filename: 'Terminal',
        language: 'bash',
      },
      {
        title: 'Add the config plugin',
        note: 'It tells iOS where to send copies of ad postbacks. Build the app anew afterwards.',
        code: `{\n  "expo": {\n    "plugins": [${quoted(SDK_PACKAGE)}]\n  }\n}`,
        label: 'plugin',
        filename: 'app.json',
        language: 'json',
      },
      {
        title: 'Start it',
        code: [
          `import { Orvanta } from ${quoted(SDK_PACKAGE)};`,
          '',
          `Orvanta.init({ ${options.join(', ')} });`,
        ].join('\n'),
        label: 'code',
        filename: 'App.tsx',
        language: 'tsx',
      },
      {
        title: 'Identify the customer',
        note: `${IDENTIFY_NOTE} ${AFTER_CONFIGURING}`,
        code: `import { Orvanta } from ${quoted(SDK_PACKAGE)};
import Purchases from 'react-native-purchases';

async function startPurchases() {
  Purchases.configure({ apiKey: ${REVENUECAT_KEY} });
  Orvanta.identify(await Purchases.getAppUserID());
}`,
        label: 'code',
        filename: 'purchases.ts',
        language: 'tsx',
      },
    ],
  };
}

function iosGuide({ key, endpoint, places }: Options): SetupGuide {
  const place = endpoint ? `, endpoint: URL(string: ${quoted(endpoint)})!` : '';
  return {
    intro:
      'Swift Package Manager, iOS 15 and later, no dependencies. Apple Search Ads and SKAdNetwork are built in.',
    steps: [
      {
        title: 'Add the package',
        note: 'In Xcode: File › Add Package Dependencies, then paste the repository URL. Or add it to Package.swift.',
        code: `.package(url: ${quoted(places.swiftRepository)}, from: "${SDK_VERSION}")`,
        label: 'package',
        filename: 'Package.swift',
        language: 'swift',
      },
      {
        title: 'Configure it at launch and pass the links that open the app',
        note: 'Handing the SDK every URL that opens the app attributes campaign and smart link installs.',
        code: `import OrvantaAnalytics
import SwiftUI

@main
struct MyApp: App {
  init() {
    Orvanta.configure(key: ${quoted(key)}${place})
  }

  var body: some Scene {
    WindowGroup {
      ContentView()
        .onOpenURL { url in Orvanta.handleOpenURL(url) }
    }
  }
}`,
        label: 'code',
        filename: 'MyApp.swift',
        language: 'swift',
      },
      {
        title: 'Identify the customer',
        note: `${IDENTIFY_NOTE} ${AFTER_CONFIGURING}`,
        code: `import OrvantaAnalytics
import RevenueCat

func startPurchases() {
  Purchases.configure(withAPIKey: ${REVENUECAT_KEY})
  Orvanta.identify(Purchases.shared.appUserID)
}`,
        label: 'code',
        filename: 'Paywall.swift',
        language: 'swift',
      },
    ],
  };
}

function androidGuide({ key, endpoint, places }: Options): SetupGuide {
  const place = endpoint ? `, endpoint = ${quoted(endpoint)}` : '';
  return {
    intro:
      'Android 6.0 and later. It reads the Google Play Install Referrer, so smart link installs are exact.',
    steps: [
      {
        title: 'Add the repository',
        code: `dependencyResolutionManagement {
  repositories {
    maven(${quoted(places.mavenRepository)})
  }
}`,
        label: 'repository',
        filename: 'settings.gradle.kts',
        language: 'kotlin',
      },
      {
        title: 'Add the dependency',
        code: `dependencies {
  implementation("${places.mavenGroup}:analytics-android:${SDK_VERSION}")
}`,
        label: 'dependency',
        filename: 'build.gradle.kts',
        language: 'kotlin',
      },
      {
        title: 'Configure it in your Application',
        note: 'One call at startup. The SDK reads the Intent that opened the app, so campaign links are attributed too. A new class must be named in the manifest: android:name=".App".',
        code: `import android.app.Application

class App : Application() {
  override fun onCreate() {
    super.onCreate()
    Orvanta.configure(this, ${quoted(key)}${place})
  }
}`,
        label: 'code',
        filename: 'App.kt',
        language: 'kotlin',
      },
      {
        title: 'Identify the customer',
        note: `${IDENTIFY_NOTE} ${AFTER_CONFIGURING}`,
        code: `import android.content.Context
import com.revenuecat.purchases.Purchases
import com.revenuecat.purchases.PurchasesConfiguration

fun startPurchases(context: Context) {
  Purchases.configure(PurchasesConfiguration.Builder(context, ${REVENUECAT_KEY}).build())
  Orvanta.identify(Purchases.sharedInstance.appUserID)
}`,
        label: 'code',
        filename: 'Billing.kt',
        language: 'kotlin',
      },
    ],
  };
}

function flutterGuide({ key, endpoint }: Options): SetupGuide {
  const place = endpoint ? `, endpoint: ${quoted(endpoint)}` : '';
  return {
    intro:
      'One package for iOS and Android. Nothing to add to AppDelegate or the Android manifest.',
    steps: [
      {
        title: 'Add the package',
        code: 'flutter pub add orvanta_analytics',
        label: 'install command',
        filename: 'Terminal',
        language: 'bash',
      },
      {
        title: 'Start it and identify the customer',
        note: `${IDENTIFY_NOTE} ${AFTER_CONFIGURING}`,
        code: `import 'package:flutter/material.dart';
import 'package:orvanta_analytics/orvanta_analytics.dart';
import 'package:purchases_flutter/purchases_flutter.dart';

Future<void> main() async {
  WidgetsFlutterBinding.ensureInitialized();
  await Orvanta.init(${quoted(key)}${place});
  await Purchases.configure(PurchasesConfiguration(${REVENUECAT_KEY}));
  Orvanta.identify(await Purchases.appUserID);
  runApp(const MyApp());
}`,
        label: 'code',
        filename: 'main.dart',
        language: 'dart',
      },
      {
        title: 'Record screens',
        note: 'The navigator observer records a screen for each named route, for the funnel and the screens before a purchase.',
        code: `MaterialApp(
  navigatorObservers: [OrvantaNavigatorObserver()],
  home: const HomeScreen(),
)`,
        label: 'code',
        filename: 'app.dart',
        language: 'dart',
      },
    ],
  };
}

const GUIDES = { expo: expoGuide, ios: iosGuide, android: androidGuide, flutter: flutterGuide };

export const setupGuide = (platform: AppPlatform, options: Options): SetupGuide =>
  GUIDES[platform](options);

/** Each once, with the one in use near the top. */
export const zones = (current: string): string[] => [
  ...new Set(['UTC', current, ...timeZoneNames()]),
];
